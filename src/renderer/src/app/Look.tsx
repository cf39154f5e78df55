/*
 * Loads the fonts and the main stylesheet by being imported, and gives the Lucide icons inside it
 * a common size, stroke and class, which a single icon can override.
 */
import '@fontsource-variable/inter/opsz.css'
import '@fontsource-variable/inter/opsz-italic.css'
import '@fontsource-variable/jetbrains-mono'
import '../styles/main.css'
import { LucideProvider } from 'lucide-react'
import type { ReactNode } from 'react'

/** Fonts, colours and icons, as every view expects them. */
export function Look({ children }: { readonly children: ReactNode }) {
  return (
    <LucideProvider size={14} strokeWidth={1.25} nonScalingStroke className="shrink-0">
      {children}
    </LucideProvider>
  )
}
