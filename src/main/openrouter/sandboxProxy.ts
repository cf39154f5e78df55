export interface SandboxProxyOptions {
  readonly allowHosts?: readonly string[]
  readonly allowPorts?: readonly number[]
}

/** The only way to the network for guarded shell commands of one run: TLS tunnels to the package registry. */
export class SandboxProxy {
  /** 0 while it does not listen. */
  port = 0

  constructor(_options: SandboxProxyOptions = {}) {}

  /** Gives the port. */
  start(): Promise<number> {
    return Promise.reject(new Error('Not there yet'))
  }

  async close(): Promise<void> {}
}
