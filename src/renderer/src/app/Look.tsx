import '@fontsource-variable/inter/opsz.css'
import '@fontsource-variable/inter/opsz-italic.css'
import '@fontsource-variable/jetbrains-mono'
import '../styles/main.css'
import { LucideProvider } from 'lucide-react'
import { MotionConfig } from 'motion/react'
import type { ReactNode } from 'react'

/** Fonts, colours, icons and motion, as every view expects them. */
export function Look({ children }: { readonly children: ReactNode }) {
  return (
    <LucideProvider size={14} strokeWidth={1.25} nonScalingStroke className="shrink-0">
      <MotionConfig reducedMotion="user">{children}</MotionConfig>
    </LucideProvider>
  )
}
