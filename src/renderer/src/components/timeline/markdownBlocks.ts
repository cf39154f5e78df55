/**
 * Cuts a Markdown text where a paragraph begins after an empty line, so that a text that grows is parsed anew only at
 * its end. What belongs together stays together: code, lists, quotes and tables.
 */
export function markdownBlocks(text: string): readonly string[] {
  // A definition at the end serves links anywhere before it.
  if (/^ {0,3}\[[^\]]+\]:/m.test(text)) return [text]
  const blocks: string[][] = [[]]
  let fence: string | undefined
  let afterEmptyLine = false
  for (const line of text.split('\n')) {
    const mark = /^ {0,3}(`{3,}|~{3,})/.exec(line)?.[1]
    if (!fence) fence = mark
    else if (mark?.startsWith(fence)) fence = undefined
    if (afterEmptyLine && !fence && /^\p{L}/u.test(line)) blocks.push([])
    blocks.at(-1)?.push(line)
    afterEmptyLine = line.trim() === ''
  }
  return blocks.map((lines) => lines.join('\n'))
}
