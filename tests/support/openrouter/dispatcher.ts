import { Agent, type ClientRequestArgs } from 'node:http'
import https from 'node:https'
import { connect, type Socket } from 'node:net'

/** Takes the place of the connections that Node makes for HTTPS. Whatever is not meant for the service gets none. */
class ServiceDispatcher extends Agent {
  readonly protocol = 'https:'
  readonly #port: number

  constructor(port: number) {
    // As Node's own: it lets go of a connection long before the service does.
    super({ keepAlive: true, timeout: 5000 })
    this.#port = port
  }

  override createConnection({ host }: ClientRequestArgs): Socket {
    if (host !== 'openrouter.ai') throw new Error(`No test has business with ${host}`)
    return connect(this.#port, '127.0.0.1')
  }
}

/** Leads this process's calls to the service to a stand-in on this computer. Gives what ends that. */
export function leadServiceTo(port: number): () => void {
  const usual = https.globalAgent
  const dispatcher = new ServiceDispatcher(port)
  https.globalAgent = dispatcher as unknown as https.Agent
  return () => {
    dispatcher.destroy()
    https.globalAgent = usual
  }
}
