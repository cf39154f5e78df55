import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { OAuthError } from './requests.ts'

interface LoginCallback {
  /** Where the authorization server sends the user's browser in the end. */
  readonly redirectUri: string
  /** Whoever else answers is refused. */
  readonly expectIssuer: (issuer: string) => void
  /** Rejects when the user or anybody else has declined, and when the signal fires. */
  readonly code: Promise<string>
  readonly close: () => void
}

const HEADERS = {
  'content-type': 'text/plain; charset=utf-8',
  'cache-control': 'no-store',
  'content-security-policy': "default-src 'none'",
}

interface Verdict {
  readonly page: string
  readonly code?: string
  readonly failure?: string
}

/** Waits on this computer for the end of a login in the browser. The first answer counts. */
export async function listenForCallback(state: string, signal: AbortSignal): Promise<LoginCallback> {
  let issuer: string | undefined
  let settle: (verdict: Verdict) => void
  const code = new Promise<string>((resolve, reject) => {
    settle = ({ code: given, failure }) => (given === undefined ? reject(new OAuthError(failure)) : resolve(given))
    signal.addEventListener('abort', () => reject(signal.reason as Error), { once: true })
  })
  // A login that fails before it comes to this has another reason.
  code.catch(() => undefined)

  const server = createServer(({ url = '' }, response) => {
    const [path, query] = url.split('?', 2)
    if (path !== '/callback') return void response.writeHead(404).end()
    const verdict = judge(new URLSearchParams(query), state, issuer)
    // The page has to arrive before the login ends and takes its connection along.
    response.once('close', () => settle(verdict))
    response.writeHead(verdict.code === undefined ? 400 : 200, HEADERS).end(verdict.page)
  })
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(0, '127.0.0.1', resolve)
  })
  return {
    redirectUri: `http://127.0.0.1:${(server.address() as AddressInfo).port}/callback`,
    expectIssuer: (expected) => void (issuer = expected),
    code,
    close: () => {
      server.close()
      server.closeAllConnections()
    },
  }
}

function judge(answer: URLSearchParams, state: string, issuer: string | undefined): Verdict {
  if (answer.get('state') !== state) {
    return {
      page: 'Invalid OAuth state. Return to kIVO and retry.',
      failure: 'OAuth state did not match. Please retry.',
    }
  }
  if (answer.has('iss') && answer.get('iss') !== issuer) {
    return {
      page: 'Invalid OAuth issuer. Return to kIVO and retry.',
      failure: 'OAuth issuer did not match. Please retry.',
    }
  }
  const code = answer.get('code')
  if (answer.get('error') || !code) {
    return {
      page: 'Authorization was declined. You may close this tab.',
      failure: 'OAuth authorization was declined.',
    }
  }
  return { page: 'Connected to kIVO. You may close this tab.', code }
}
