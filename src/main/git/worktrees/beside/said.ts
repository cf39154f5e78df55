// The user works in the repository, too, while something runs for a task. What has changed meanwhile is known from before and after;
// whose it is, only from what was run.

/** Whether one of the commands has all these words. */
export function isSaid(commands: readonly string[], ...words: readonly string[]): boolean {
  return commands.some((command) => {
    const said = wordsIn(command)
    return words.every((word) => said.includes(word.toLowerCase()))
  })
}

export function wordsIn(text: string): readonly string[] {
  return text.toLowerCase().split(/[\s'"`;|()]+|&&/)
}
