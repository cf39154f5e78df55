/** Keeps 16 px from the edges, and in a wide place the text in a column that can be read. */
export const readingEdge = 'px-[max(16px,calc(50%-var(--reading)/2))]'
