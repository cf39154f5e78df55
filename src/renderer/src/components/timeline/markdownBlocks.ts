/** Nobody writes as much without an empty line, and what is pasted so takes ever longer to parse in one go. */
const LONGEST_RUN = 10_000

/**
 * Cuts a Markdown text where a paragraph begins after an empty line, so that a text that grows is parsed anew only at
 * its end. What belongs together stays together: code, lists, quotes and tables. Only lines without end, such as those
 * of a log, are cut between two of them.
 */
export function markdownBlocks(text: string): readonly string[] {
  // A definition at the end serves links anywhere before it.
  const linked = /^ {0,3}\[[^\]]+\]:/m.test(text)
  const blocks: string[][] = [[]]
  let fence: string | undefined
  let afterEmptyLine = false
  let run = 0
  for (const line of text.split('\n')) {
    const mark = /^ {0,3}(`{3,}|~{3,})/.exec(line)?.[1]
    if (!fence) fence = mark
    else if (mark?.startsWith(fence)) fence = undefined
    const begins = afterEmptyLine
      ? !linked && /^\p{L}/u.test(line)
      : run > LONGEST_RUN && /^(?:- |[^\s#|>=`~-])/.test(line)
    if (begins && !fence) {
      blocks.push([])
      run = 0
    }
    blocks.at(-1)?.push(line)
    afterEmptyLine = line.trim() === ''
    run = afterEmptyLine ? 0 : run + line.length
  }
  return blocks.map((lines) => lines.join('\n'))
}
