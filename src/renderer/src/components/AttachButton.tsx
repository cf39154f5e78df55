import { Paperclip } from 'lucide-react'
import { useRef, type RefObject } from 'react'
import { ATTACHMENT_ACCEPT } from '../../../shared/attachmentTypes.ts'
import { Button, type ButtonProps } from '../kit/Button.tsx'

interface AttachButtonProps extends Omit<ButtonProps, 'onClick' | 'icon' | 'variant'> {
  readonly onFiles: (files: readonly File[]) => void
  /** Where the user writes to go with the files. Goes on with the keyboard after the choice. */
  readonly field?: RefObject<HTMLElement | null>
}

export function AttachButton({
  onFiles,
  field,
  title = 'Attach images or documents',
  size = 'icon',
  ...rest
}: AttachButtonProps) {
  const picker = useRef<HTMLInputElement>(null)
  return (
    <>
      <Button
        variant="ghost"
        size={size}
        title={title}
        icon={<Paperclip />}
        onClick={() => picker.current?.click()}
        {...rest}
      />
      <input
        ref={picker}
        type="file"
        multiple
        hidden
        accept={ATTACHMENT_ACCEPT}
        onChange={({ target }) => {
          const files = [...(target.files ?? [])]
          // Else the same file could not be chosen again.
          target.value = ''
          if (files.length === 0) return
          onFiles(files)
          field?.current?.focus()
        }}
      />
    </>
  )
}
