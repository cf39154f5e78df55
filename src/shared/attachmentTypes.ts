/**
 * Decides which uploads can be attached and which of them are pictures. The type lists feed both
 * these checks and the file picker. A declared type is first stripped of case and parameters, then
 * matched; the file ending steps in when the declaration says nothing useful, or says plain text
 * for a Markdown file.
 */
const IMAGE_MIME_TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp'] as const
const DOCUMENT_MIME_TYPES = ['text/markdown', 'text/plain', 'application/pdf'] as const
const ATTACHMENT_MIME_TYPES = [...IMAGE_MIME_TYPES, ...DOCUMENT_MIME_TYPES] as const

export type AttachmentMimeType = (typeof ATTACHMENT_MIME_TYPES)[number]

const ATTACHMENT_EXT_TO_MIME: ReadonlyMap<string, AttachmentMimeType> = new Map([
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.gif', 'image/gif'],
  ['.webp', 'image/webp'],
  ['.md', 'text/markdown'],
  ['.markdown', 'text/markdown'],
  ['.txt', 'text/plain'],
  ['.pdf', 'application/pdf'],
])

/** What the file picker offers. */
export const ATTACHMENT_ACCEPT = [...ATTACHMENT_MIME_TYPES, '.md', '.markdown', '.txt', '.pdf'].join(',')

export const MAX_ATTACHMENT_BYTES = 10 * 1024 * 1024

/** The lower-case ending of a file name with its dot, or "". */
export function attachmentExtension(name: string): string {
  // Takes the last ending alone: 'archive.tar.gz' gives '.gz', 'readme' gives ''.
  return /\.[a-z0-9]+$/.exec(name.trim().toLowerCase())?.[0] ?? ''
}

/** The type under which an upload is kept, or null when it can't be attached. A declared type wins over the name. */
export function normalizeAttachmentMimeType(name: string, mimeType: unknown): AttachmentMimeType | null {
  const ext = attachmentExtension(name)
  const declared = cleanMimeType(mimeType)
  // Neither value tells anything about the content, so the ending decides; an unlisted one such as
  // '.heic' gives null.
  if (declared === '' || declared === 'application/octet-stream') return ATTACHMENT_EXT_TO_MIME.get(ext) ?? null
  if (declared === 'text/plain' && (ext === '.md' || ext === '.markdown')) return 'text/markdown'
  if (declared === 'text/x-markdown') return 'text/markdown'
  // An unsupported declaration gives null even when the ending is a known one.
  return ATTACHMENT_MIME_TYPES.find((type) => type === declared) ?? null
}

export function isImageMimeType(mimeType: unknown): boolean {
  const declared = cleanMimeType(mimeType)
  return IMAGE_MIME_TYPES.some((type) => type === declared)
}

/**
 * With an empty type the first check fails and the second goes by the name.
 */
export function isImageAttachment(attachment: { readonly mimeType: string; readonly name?: string }): boolean {
  return (
    isImageMimeType(attachment.mimeType) ||
    isImageMimeType(normalizeAttachmentMimeType(attachment.name ?? '', attachment.mimeType))
  )
}

function cleanMimeType(value: unknown): string {
  const text = typeof value === 'string' ? value : ''
  return (text.trim().toLowerCase().split(';')[0] ?? '').trim()
}
