/** A window that nobody can see draws none. */
const LONGEST_MS = 1000

/** Resolves when the window shows its first text. The page is idle before, while the browser still draws. */
export const firstPicture = new Promise<void>((resolve) => {
  new PerformanceObserver((list) => {
    if (list.getEntriesByName('first-contentful-paint').length > 0) resolve()
  }).observe({ type: 'paint', buffered: true })
  setTimeout(resolve, LONGEST_MS)
})
