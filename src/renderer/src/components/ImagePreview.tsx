import { Dialog } from '../kit/Dialog.tsx'

interface ImagePreviewProps {
  /** The picture as a URL; null while none is open. */
  readonly url: string | null
  readonly name: string
  readonly onClose: () => void
}

/** One attached picture, as large as the window allows. */
export function ImagePreview({ url, name, onClose }: ImagePreviewProps) {
  return (
    <Dialog open={url !== null} onClose={onClose} title={name} className="w-max! max-w-[90vw]">
      {url !== null && (
        <img src={url} alt={name} className="mx-auto max-h-[66vh] min-w-40 max-w-full rounded-sm object-contain" />
      )}
    </Dialog>
  )
}
