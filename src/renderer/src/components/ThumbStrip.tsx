import { Download, FileText, X } from 'lucide-react'
import { isImageAttachment } from '../../../shared/attachmentTypes.ts'
import { cn } from '../lib/cn.ts'
import { Skeleton } from '../kit/Skeleton.tsx'
import { Spinner } from '../kit/Spinner.tsx'

interface ThumbStripItem {
  readonly id: string
  readonly name?: string
  readonly mimeType?: string
  readonly isImage?: boolean
  /** Of an image: absent while it is on its way, "" when it can't be shown. */
  readonly url?: string | undefined
}

interface ThumbStripProps {
  readonly items: readonly ThumbStripItem[]
  readonly onRemove?: ((id: string) => void) | undefined
  /** Opens an image. */
  readonly onOpen?: ((id: string) => void) | undefined
  /** Saves a document. */
  readonly onDownload?: ((id: string) => void) | undefined
  readonly downloadingId?: string | null
  readonly className?: string
}

/** Attachments as pictures and document chips. */
export function ThumbStrip({ items, onRemove, onOpen, onDownload, downloadingId, className }: ThumbStripProps) {
  if (items.length === 0) return null
  return (
    <ul className={cn('flex flex-wrap gap-1.5', className)}>
      {items.map((item) => (
        <li key={item.id} className="group relative min-w-0">
          {isImage(item) ? (
            <Picture item={item} onOpen={onOpen} />
          ) : (
            <DocumentChip item={item} onDownload={onDownload} busy={downloadingId === item.id} />
          )}
          {onRemove && (
            <button
              type="button"
              title="Remove attachment"
              aria-label="Remove attachment"
              onClick={() => onRemove(item.id)}
              className="absolute top-[3px] right-[3px] grid size-4 place-items-center rounded-full bg-pop text-fg opacity-0 ring ring-line-strong group-hover:opacity-100 hover:bg-raised focus-visible:opacity-100"
            >
              <X size={10} />
            </button>
          )}
        </li>
      ))}
    </ul>
  )
}

function isImage({ isImage, mimeType, name = '', url }: ThumbStripItem): boolean {
  if (isImage !== undefined) return isImage
  return mimeType === undefined ? Boolean(url) : isImageAttachment({ name, mimeType })
}

function Picture({ item, onOpen }: { readonly item: ThumbStripItem; readonly onOpen: ThumbStripProps['onOpen'] }) {
  const { id, name = 'attachment', url } = item
  const picture = url ? (
    <img src={url} alt={name} draggable={false} className="size-full object-cover" />
  ) : (
    url === undefined && <Skeleton className="size-full" />
  )
  const tile = 'block size-14 overflow-hidden rounded-sm bg-hover ring ring-line-strong ring-inset'
  if (!url || !onOpen) return <span className={tile}>{picture}</span>
  return (
    <button type="button" title={name} onClick={() => onOpen(id)} className={cn(tile, 'cursor-zoom-in')}>
      {picture}
    </button>
  )
}

interface DocumentChipProps {
  readonly item: ThumbStripItem
  readonly onDownload: ThumbStripProps['onDownload']
  readonly busy: boolean
}

function DocumentChip({ item, onDownload, busy }: DocumentChipProps) {
  const label = item.name || 'Document'
  const chip =
    'flex h-14 max-w-[220px] items-center gap-[9px] rounded-sm bg-hover pr-3 pl-[11px] text-left text-sm/4 inset-ring inset-ring-line-strong'
  const content = (
    <>
      <span className="grid w-3.5 flex-none place-items-center text-muted">{busy ? <Spinner /> : <FileText />}</span>
      <span className="min-w-0">
        <span className="block truncate">{label}</span>
        <small className="flex items-center gap-1 font-mono text-[10.5px]/[14px] font-ui text-faint">
          {documentBadge(item.name ?? '', item.mimeType ?? '')}
          {onDownload && !busy && <Download size={11} />}
        </small>
      </span>
    </>
  )
  if (!onDownload) {
    return (
      <span title={label} className={chip}>
        {content}
      </span>
    )
  }
  return (
    <button
      type="button"
      title={busy ? `Downloading ${label}…` : `Download ${label}`}
      disabled={busy}
      onClick={() => onDownload(item.id)}
      className={cn(chip, 'hover:bg-selected disabled:text-faint')}
    >
      {content}
    </button>
  )
}

/** The kind of a document in a few capitals. */
function documentBadge(name: string, mimeType: string): string {
  const extension = /\.([^./\\]+)$/.exec(name)?.[1]?.toUpperCase()
  if (extension) return extension === 'MARKDOWN' ? 'MD' : extension
  if (mimeType === 'application/pdf') return 'PDF'
  return mimeType === 'text/markdown' ? 'MD' : 'TXT'
}
