import { useEffect, useState } from 'react'
import { isImageAttachment } from '../../../../../shared/attachmentTypes.ts'
import type { ChatMessage } from '../../../../../shared/types.ts'
import { ThumbStrip } from '../../../components/ThumbStrip.tsx'
import { errorToast } from '../../../kit/toast.tsx'
import { downloadDataUrl } from '../../../lib/downloadDataUrl.ts'
import { useLatest } from '../../../lib/useLatest.ts'

interface MessageAttachmentsProps {
  readonly message: Pick<ChatMessage, 'id' | 'attachments'>
}

/** The files that came with a message; a press saves one. */
export function MessageAttachments({ message }: MessageAttachmentsProps) {
  const thumbnails = useThumbnails(message)
  const [downloadingId, setDownloadingId] = useState<string | null>(null)

  const download = (id: string): void => {
    const attachment = message.attachments.find((candidate) => candidate.id === id)
    if (!attachment) return
    setDownloadingId(id)
    kivo.chat
      .attachmentData(message.id, id)
      .then((url) => downloadDataUrl(url, attachment.name, attachment.mimeType))
      .catch(errorToast('Could not download the file'))
      // Another download may have begun meanwhile.
      .finally(() => setDownloadingId((current) => (current === id ? null : current)))
  }

  return (
    <ThumbStrip
      className="mt-2"
      items={message.attachments.map(({ id, name, mimeType }) => ({
        id,
        name,
        mimeType,
        isImage: isImageAttachment({ name, mimeType }),
        url: thumbnails[id],
      }))}
      onOpen={download}
      onDownload={download}
      downloadingId={downloadingId}
    />
  )
}

/** Pictures as data URLs, by attachment. Empty for one that can't be shown. */
type Thumbnails = Readonly<Record<string, string>>

function useThumbnails({ id, attachments }: MessageAttachmentsProps['message']): Thumbnails {
  const [thumbnails, setThumbnails] = useState<Thumbnails>({})
  const known = useLatest(thumbnails)
  useEffect(() => {
    let wanted = true
    for (const attachment of attachments) {
      if (!isImageAttachment(attachment) || attachment.id in known.current) continue
      const show = (url: string): void => {
        if (wanted) setThumbnails((shown) => ({ ...shown, [attachment.id]: url }))
      }
      kivo.chat.attachmentData(id, attachment.id).then(show, () => show(''))
    }
    return () => {
      wanted = false
    }
  }, [id, attachments, known])
  return thumbnails
}
