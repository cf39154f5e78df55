/* eslint-disable no-control-regex */

// Colours, cursor moves, titles and the like: what programs tell a terminal beside their text.
const CONTROL =
  /\x1b(?:\[[0-?]*[ -/]*[@-~]|\][^\x07\x1b]*(?:\x07|\x1b\\)|[ -/]+[0-~]|[0-Z\\^-~])|[\x00-\x08\x0b\x0c\x0e-\x1f\x7f]/g

const BEGUN = /(?:\x1b(?:\[[0-?]*[ -/]*|\][^\x07\x1b]{0,500}\x1b?|[ -/]*)|\r)$/

/** Whether there is anything but text, tabs and line ends. */
export function steersTerminal(text: string): boolean {
  return /[\x00-\x08\x0b-\x1f\x7f]/.test(text)
}

/** Parts off what only its continuation will explain: a control sequence, or a return that may end the line. */
export function splitBegun(text: string): readonly [whole: string, begun: string] {
  const at = text.search(BEGUN)
  return at === -1 ? [text, ''] : [text.slice(0, at), text.slice(at)]
}

/** What a terminal would show of all that a program has printed so far. */
export function plainOutput(text: string): string {
  return withoutControl(splitBegun(text)[0])
}

/** After a return, a line is written anew. */
export function withoutControl(text: string): string {
  const plain = text.replace(CONTROL, '')
  if (!plain.includes('\r')) return plain
  const lines = plain.replace(/\r+\n/g, '\n').split('\n')
  return lines.map((line) => line.slice(line.lastIndexOf('\r') + 1)).join('\n')
}
