import { clsx, type ClassValue } from 'clsx'
import { extendTailwindMerge } from 'tailwind-merge'

const merge = extendTailwindMerge({
  extend: {
    theme: {
      text: ['cap', 'mono'],
      'font-weight': ['text', 'ui', 'title'],
      shadow: ['card', 'pop', 'dialog', 'drag'],
      tracking: ['cap'],
      ease: ['snap'],
      animate: ['beat', 'travel', 'shimmer'],
    },
  },
})

/** Joins class names; of two that set the same property the later one wins. */
export function cn(...classes: readonly ClassValue[]): string {
  return merge(clsx(classes))
}
