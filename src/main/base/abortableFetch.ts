/**
 * `fetch`, whose signal also ends an answer that has begun. In Node 22 the signal is forgotten there as soon as memory is
 * collected, and a server that falls silent after its headers would be waited for for ever.
 */
export const abortableFetch: typeof fetch = async (input, init) => {
  const response = await fetch(input, init)
  if (!response.body || !init?.signal) return response
  const body = response.body.pipeThrough(new TransformStream(), { signal: init.signal })
  return new Response(body, { status: response.status, headers: response.headers })
}
