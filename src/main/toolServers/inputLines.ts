/** Only "\n" ends a line here: JSON texts may hold other line separators as they are. */
export async function* inputLines(): AsyncGenerator<string> {
  let line = ''
  for await (const piece of process.stdin.setEncoding('utf8') as AsyncIterable<string>) {
    const [rest = '', ...next] = piece.split('\n')
    line += rest
    for (const start of next) {
      yield line
      line = start
    }
  }
  yield line
}
