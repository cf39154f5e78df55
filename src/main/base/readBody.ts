/** The whole answer as text. Fails as soon as it is longer than that, for a server can send without end. */
export async function readBody({ body }: Response, maxBytes: number): Promise<string> {
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const bytes of body ?? []) {
    size += (bytes as Uint8Array).length
    if (size > maxBytes) throw new Error('The response exceeded the size limit.')
    chunks.push(bytes as Uint8Array)
  }
  return new TextDecoder().decode(Buffer.concat(chunks))
}
