/** A text as one word of a shell's command line. */
export function shellQuote(text: string): string {
  if (text.includes('\0')) throw new Error('Shell argument cannot contain NUL bytes')
  return `'${text.replaceAll("'", String.raw`'\''`)}'`
}

/** As `shellQuote`, but a word made only of harmless characters stays as it is: people and agents read it. */
export function shellWord(text: string, harmless = /^[\w./:-]+$/): string {
  return harmless.test(text) ? text : shellQuote(text)
}
