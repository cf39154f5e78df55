/** Keeps 16 px from the edges, and in a wide place the text in a column that can be read. */
export const readingEdge = 'px-[max(16px,calc(50%-var(--reading)/2))]'

/**
 * The same for what scrolls: it is as wide with a scroll bar as without, and ends with what stands above it. To be put
 * into a container of its whole width.
 */
export const scrollingEdge =
  'overflow-x-hidden overflow-y-auto pl-[max(16px,calc(50cqw-var(--reading)/2))] *:w-[min(100cqw-32px,var(--reading))]'
