/*
 * Lets phones list and read a project's documents, and replaces errors whose text would show
 * folders of the computer.
 */
import { ServiceError } from '../../base/errors.ts'
import { OutsideProjectError } from '../../base/paths.ts'
import { documents } from '../../services/documents.ts'
import { object } from '../validation.ts'
import { type Operations, path, project, query } from './operation.ts'

export const documentOperations: Operations = {
  'documents.list': query(object(project), ({ projectId }) => documents.list(projectId)),
  'documents.read': query(object({ ...project, path }), ({ projectId, path }) => readDocument(projectId, path)),
}

async function readDocument(projectId: string, path: string): Promise<string> {
  try {
    // The await keeps a failed read inside this try; returning the bare promise would let the
    // rejection pass the catch.
    return await documents.read(projectId, path)
  } catch (error) {
    // Both texts name folders of the computer.
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') throw new ServiceError('not_found', 'Document not found.')
    if (error instanceof OutsideProjectError) throw new ServiceError('forbidden', 'Document path is not allowed.')
    // Whatever is neither a missing file nor a path outside goes on unchanged.
    throw error
  }
}
