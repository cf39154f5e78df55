// What is run of git, git itself notes (`calls`). What else a task runs is known only from its command lines.

/** The words of a single command. */
type Step = readonly string[]

/** What "<<EOT" writes, and perhaps nobody runs. */
const WRITTEN = /(?<!<)<<-?\s*(['"]?)([a-z_]\w*)\1(.*)(?:[^]*?\n[\t ]*\2\b|[^]*)/gi

const PIECES = new RegExp(
  [
    /"((?:\\.|[^"\\])*)(?:"|$)/,
    /'([^']*)(?:'|$)/,
    /\\(.)/,
    // The end of a command, also in "(…)", or a comment: "# don't"
    /([;&|\n]+|\)(?![^\s;&|])|(?<!\S)#[^\n]*)/,
    /(\s+|>+)/,
    /\$\([^()]*\)|`[^`]*`|(?:(?!\$\()[^\s;&|>"'`\\)])+|./,
  ]
    .map(({ source }) => source)
    .join('|'),
  'gs',
)

/** What Cursor tells of a command: all that its shell is given, perhaps cut off. */
const WRAPPED = /^\{"command":"((?:\\.|[^"\\])*).*/s

/** What a command line runs. A text in quotes is one word, whatever commands it names. */
export function stepsOf(command: string): readonly Step[] {
  const text = command.replace(WRAPPED, (_, inner: string) => inner.replaceAll('\\n', '\n').replace(/\\(.)/g, '$1'))
  const steps = [['']]
  for (const [piece, double, single, escaped, end, gap] of text.replace(WRITTEN, '$3').matchAll(PIECES)) {
    const step = steps.at(-1)!
    if (end !== undefined) steps.push([''])
    else if (gap !== undefined) step.push(gap.trim(), '')
    else step.push(step.pop()! + (double?.replace(/\\(["\\$`])/g, '$1') ?? single ?? escaped ?? piece))
  }
  return steps.flatMap((step) => {
    const words = step.filter(Boolean)
    // "sh -c '<commands>'"
    const shell = words.findIndex((word, index) => /^-\w*c$/.test(word) && words[index - 1]?.endsWith('sh'))
    return shell === -1 ? [words] : stepsOf(words[shell + 1] ?? '')
  })
}
