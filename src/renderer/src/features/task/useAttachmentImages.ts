import { useEffect, useRef, useState } from 'react'
import { isImageAttachment } from '../../../../shared/attachmentTypes.ts'
import type { Task } from '../../../../shared/types.ts'

/** Attached pictures as data URLs, by attachment. Empty for one that can't be shown. */
export type AttachmentImages = Readonly<Record<string, string>>

/** Loads the pictures of one task after the other, each of them once. */
export function useAttachmentImages({ id, attachments }: Task): AttachmentImages {
  const [images, setImages] = useState<AttachmentImages>({})
  const asked = useRef(new Set<string>())
  useEffect(() => {
    for (const attachment of attachments) {
      if (!isImageAttachment(attachment) || asked.current.has(attachment.id)) continue
      asked.current.add(attachment.id)
      const show = (url: string): void => setImages((known) => ({ ...known, [attachment.id]: url }))
      kivo.tasks.attachmentData(id, attachment.id).then(show, () => show(''))
    }
  }, [id, attachments])
  return images
}
