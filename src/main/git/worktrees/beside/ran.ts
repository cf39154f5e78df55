/** What is written to a file, or stands in quotes. */
const TEXTS = /<<-?\s*['"]?(\w+)[\s\S]*?(?:\n\s*\1\b|$)|"(?:\\.|[^"\\])*(?:"|$)|'[^']*(?:'|$)/g

/** The single commands of a command line. Texts, such as a commit's message, may name others that nobody has run. */
export function stepsOf(command: string): readonly string[] {
  const joined = command.replaceAll(/\$\(.*?\)|`.*?`/g, (inner) => inner.replaceAll(' ', ''))
  const plain = joined.replaceAll(TEXTS, (text) => (/\s/.test(text) ? '_' : text.replaceAll(/["']/g, '')))
  return plain.split(/[;&|\n]/).map((step) => step.trim())
}
