import type { ClipboardEvent, DragEvent } from 'react'
import { isImageFile } from './pendingAttachments.ts'
import { toast } from '../kit/toast.tsx'

export interface AttachmentDropHandlers {
  readonly onPaste: (event: ClipboardEvent) => void
  readonly onDragOver: (event: DragEvent) => void
  readonly onDrop: (event: DragEvent) => void
}

/** Takes images pasted into a field and any files dropped on it; other pastes and drops go on as ever. */
export function useAttachmentDropHandlers(add: (files: readonly File[]) => void): AttachmentDropHandlers {
  return {
    onPaste: (event) => {
      const images = [...event.clipboardData.files].filter(isImageFile)
      if (images.length === 0) return
      event.preventDefault()
      add(images)
    },
    onDragOver: (event) => {
      if (carriesFiles(event)) event.preventDefault()
    },
    onDrop: (event) => {
      if (!carriesFiles(event)) return
      event.preventDefault()
      const files = [...event.dataTransfer.files]
      if (files.length > 0) add(files)
      else toast.error('Only PNG, JPEG, GIF, WebP, Markdown, TXT or PDF files can be attached.')
    },
  }
}

function carriesFiles(event: DragEvent): boolean {
  return event.dataTransfer.types.includes('Files')
}
