/*
 * Puts the document list, the reader and the delete dialog together. The selected path lives in
 * the store, per project, and is matched here against the loaded entries; the result goes to both
 * list and reader. A finished deletion refreshes the entries.
 */
import { useState } from 'react'
import type { DocumentEntry, Project } from '../../../../shared/types.ts'
import { EmptyState } from '../../kit/EmptyState.tsx'
import { useStore } from '../../store/useStore.ts'
import { DeleteDocumentDialog } from './DeleteDocumentDialog.tsx'
import { DocumentList } from './DocumentList.tsx'
import { DocumentReader } from './DocumentReader.tsx'
import { useDocuments } from './useDocuments.ts'

/** The plans and other documents of a project: to read, to refine and to carry out. */
export function DocumentsView({ project }: { readonly project: Project }) {
  const documents = useDocuments(project)
  const selectedPath = useStore((state) => state.selectedDocument[project.id])
  const [revisionsOpen, setRevisionsOpen] = useState(false)
  // Keeps the entry and not a flag, so the dialog stays with the document it was opened for even
  // if the selection changes.
  const [deleting, setDeleting] = useState<DocumentEntry | null>(null)
  // Looked up at each render: when a refresh no longer brings the path, this is undefined and the
  // reader gives way to the hint.
  const selected = documents.entries.find(({ path }) => path === selectedPath)
  return (
    <div className="flex h-full">
      <DocumentList project={project} documents={documents} selected={selected} />
      {selected ? (
        <DocumentReader
          project={project}
          entry={selected}
          revisionsOpen={revisionsOpen}
          onToggleRevisions={() => setRevisionsOpen(!revisionsOpen)}
          onDelete={() => setDeleting(selected)}
        />
      ) : (
        // One is selected as soon as they are known.
        !documents.loading && <EmptyState className="flex-1">Select a document to read its plan.</EmptyState>
      )}
      <DeleteDocumentDialog
        projectId={project.id}
        entry={deleting}
        onClose={() => setDeleting(null)}
        onDeleted={documents.refresh}
      />
    </div>
  )
}
