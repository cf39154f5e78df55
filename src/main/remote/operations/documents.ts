import { ServiceError } from '../../base/errors.ts'
import { documents } from '../../services/documents.ts'
import { invalid } from '../errors.ts'
import { object } from '../validation.ts'
import { type Operations, path, project, query } from './operation.ts'

const FORBIDDEN =
  /^(Document must be a Markdown file inside the project folder\.|Resolve repository path failed in .*: path must stay inside the project folder\.)$/s

export const documentOperations: Operations = {
  'documents.list': query(object(project), ({ projectId }) => documents.list(projectId)),
  'documents.read': query(object({ ...project, path }), ({ projectId, path }) => readDocument(projectId, path)),
}

async function readDocument(projectId: string, path: string): Promise<string> {
  try {
    return await documents.read(projectId, path)
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException
    if (code === 'ENOENT') throw new ServiceError('not_found', 'Document not found.')
    if (message === 'Document is larger than 2 MB.') return invalid(message)
    if (FORBIDDEN.test(message)) throw new ServiceError('forbidden', 'Document path is not allowed.')
    throw error
  }
}
