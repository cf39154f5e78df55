/** A text as one word of a shell's command line. */
export function shellQuote(text: string): string {
  if (text.includes('\0')) throw new Error('Shell argument cannot contain NUL bytes')
  return `'${text.replaceAll("'", String.raw`'\''`)}'`
}
