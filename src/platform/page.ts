import {
  type BytesPart,
  decode,
  encode,
  PAGE_BINDING,
  PAGE_RECEIVER,
  type CoreMessage,
  type PageMessage,
} from '../shared/wire.ts'
import { serve } from './channels.ts'
import { answerPage, ORIGIN, type PageSource } from './pageFiles.ts'
import type { BrowserEvent, BrowserPipe } from './pipe.ts'

interface Target {
  readonly targetId: string
  readonly type: string
  readonly url: string
  /** The page that it was opened from. */
  readonly openerId?: string
}

interface BrowserWindow {
  readonly windowId: number
  readonly bounds: { readonly windowState: string }
}

interface ScriptContext {
  readonly id: number
  readonly origin: string
  readonly auxData: { readonly frameId: string; readonly isDefault: boolean }
}

/** The browser takes several times as long for the same text in one large message, and the page stands still meanwhile. */
const PART_LENGTH = 65_536

interface PageOwner {
  /** The page has gone for good. */
  readonly closed: () => Promise<void>
  /** Somebody else than our page has asked the browser for another one, which stays closed. */
  readonly asked: (url: string) => void
  readonly crashed: () => Promise<unknown>
}

/** The one page of the window, held by the browser's debugging protocol. */
export class Page {
  readonly #pipe: BrowserPipe
  readonly #source: PageSource
  readonly #bridge: string
  readonly #windowId: number
  readonly #owner: PageOwner
  readonly #attached = signal()
  readonly #entered = signal()
  #targetId = ''
  #gone = false
  #sessionId = ''
  /** Documents of ours, the only ones that are served, each with the byte arrays that its next messages will name. */
  readonly #documents = new Map<number, Map<string, Buffer>>()
  #outbox: string[] = []

  constructor(pipe: BrowserPipe, source: PageSource, bridge: string, windowId: number, owner: PageOwner) {
    this.#pipe = pipe
    this.#source = source
    this.#bridge = bridge
    this.#windowId = windowId
    this.#owner = owner
  }

  /** Resolves when the window shows our page, which it does not before the core is ready. */
  async start(ready: Promise<void>): Promise<void> {
    await this.#pipe.send('Target.setDiscoverTargets', { discover: true })
    await this.#pipe.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true })
    await this.#attached.given
    const prepared = Promise.all([
      this.#send('Page.enable'),
      this.#send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
      this.#send('Runtime.addBinding', { name: PAGE_BINDING }),
      this.#send('Page.addScriptToEvaluateOnNewDocument', { source: this.#bridge }),
      ...this.#permissions().map((name) => this.#grant(name)),
    ])
    // A window that closes before the core is ready is heard of below.
    prepared.catch(() => undefined)
    await ready
    // Tells of each document from here on, the empty one that the browser started with among them. That one can be left
    // at once, for the page takes all this in its order.
    await Promise.all([prepared, this.#send('Runtime.enable'), this.#enter()])
    await this.#entered.given
  }

  async raise(): Promise<void> {
    const target = { targetId: this.#targetId }
    const { windowId, bounds } = (await this.#pipe.send('Browser.getWindowForTarget', target)) as BrowserWindow
    // A minimised window that the browser still takes for the active one would stay where it is. One that was maximised is so again.
    if (bounds.windowState === 'minimized') {
      await this.#pipe.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } })
    }
    await this.#send('Page.bringToFront')
  }

  reload(): Promise<unknown> {
    return this.#send('Page.reload')
  }

  /** Events of one turn of the event loop travel together, for the way costs more than they do. */
  deliver(message: CoreMessage): void {
    this.#outbox.push(encode(message, base64))
    // An answer comes last, so that its caller has gone on before the page hears of what follows.
    if (message[0] !== 'event') this.#flush()
    else if (this.#outbox.length === 1) setImmediate(() => this.#flush())
  }

  /** Resolves when the page has taken all messages so far and done what followed from them, or is gone. */
  async caughtUp(): Promise<void> {
    this.#flush()
    // A page comes to tasks of this priority when no others wait.
    const expression = `scheduler.postTask(() => undefined, { priority: 'background' })`
    await this.#send('Runtime.evaluate', { expression, awaitPromise: true, silent: true }).catch(() => undefined)
  }

  async handle({ method, params, sessionId }: BrowserEvent): Promise<unknown> {
    switch (method) {
      case 'Target.attachedToTarget':
        return this.#attach(params as { sessionId: string; targetInfo: Target })
      case 'Target.targetDestroyed':
        if ((params as Target).targetId !== this.#targetId) return
        this.#gone = true
        return this.#owner.closed()
      case 'Target.targetCrashed':
        if ((params as Target).targetId === this.#targetId) return this.#owner.crashed()
        return
    }
    if (sessionId !== this.#sessionId) return
    switch (method) {
      case 'Fetch.requestPaused':
        return this.#answer(params as { requestId: string; request: { url: string; headers: Record<string, string> } })
      case 'Runtime.executionContextCreated':
        return this.#meet((params as { context: ScriptContext }).context)
      case 'Runtime.executionContextDestroyed':
        return this.#documents.delete((params as { executionContextId: number }).executionContextId)
      case 'Runtime.executionContextsCleared':
        return this.#documents.clear()
      case 'Runtime.bindingCalled':
        return this.#receive(params as { payload: string; executionContextId: number })
    }
  }

  #flush(): void {
    if (this.#outbox.length === 0) return
    const text = `[${this.#outbox.join(',')}]`
    this.#outbox = []
    const count = Math.ceil(text.length / PART_LENGTH)
    for (let index = 0; index < count; index++) {
      const part = JSON.stringify(text.slice(index * PART_LENGTH, (index + 1) * PART_LENGTH))
      const expression = `globalThis.${PAGE_RECEIVER}?.(${part}, ${index}, ${count})`
      // A window that has closed meanwhile needs no messages.
      this.#send('Runtime.evaluate', { expression, silent: true }).catch(() => undefined)
    }
  }

  #send(method: string, params: object = {}): Promise<unknown> {
    return this.#pipe.send(method, params, this.#sessionId)
  }

  #permissions(): readonly string[] {
    const always = ['notifications', 'clipboard-read', 'clipboard-write', 'idle-detection']
    // Without it hot reload waits for ever.
    return this.#source.devServer === undefined ? always : [...always, 'loopback-network']
  }

  async #grant(name: string): Promise<void> {
    const grant = { permission: { name }, setting: 'granted', origin: ORIGIN }
    // A browser that does not know the permission does not ask for it either.
    await this.#pipe.send('Browser.setPermission', grant).catch(() => undefined)
  }

  /** The first page is ours. Whatever opens later, by a click on a link or a dropped file, is closed unseen. */
  async #attach({ sessionId, targetInfo }: { sessionId: string; targetInfo: Target }): Promise<unknown> {
    if (targetInfo.type === 'page' && this.#targetId !== '') {
      if (targetInfo.openerId === undefined) this.#owner.asked(targetInfo.url)
      return this.#pipe.send('Target.closeTarget', { targetId: targetInfo.targetId })
    }
    // Nothing else starts in a browser that has lost our page.
    if (this.#gone) return
    if (targetInfo.type === 'page') {
      this.#targetId = targetInfo.targetId
      this.#sessionId = sessionId
      this.#attached.give()
    }
    return this.#pipe.send('Runtime.runIfWaitingForDebugger', {}, sessionId)
  }

  async #meet({ id, origin, auxData }: ScriptContext): Promise<unknown> {
    if (!auxData.isDefault || auxData.frameId !== this.#targetId) return
    if (origin !== ORIGIN) return this.#enter({ contextId: id })
    this.#documents.set(id, new Map())
    this.#entered.give()
  }

  /** Leads from another document to ours, with replace, so that "back" has nowhere to go. One that is gone already needs none. */
  async #enter(where: { readonly contextId?: number } = {}): Promise<void> {
    const expression = `globalThis.left ||= (location.replace('${ORIGIN}/'), true)`
    await this.#send('Runtime.evaluate', { expression, ...where }).catch(() => undefined)
  }

  async #answer(paused: { requestId: string; request: { url: string; headers: Record<string, string> } }) {
    const { requestId, request } = paused
    const url = new URL(request.url)
    // This reason leaves the page where it is, also when a link or a dropped file would lead it away.
    if (url.origin !== ORIGIN) return this.#reply('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    const { status, headers, body } = await answerPage(this.#source, url, request.headers)
    return this.#reply('Fetch.fulfillRequest', {
      requestId,
      responseCode: status,
      responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
      body: body.toString('base64'),
    })
  }

  async #reply(method: string, reply: object): Promise<void> {
    try {
      await this.#send(method, reply)
    } catch (error) {
      // The browser says this of a request that the page has given up.
      if (!String(error).includes('Invalid InterceptionId')) throw error
    }
  }

  async #receive({ payload, executionContextId }: { payload: string; executionContextId: number }): Promise<void> {
    const arrays = this.#documents.get(executionContextId)
    if (!arrays) return
    const message = decode(payload, (name) => take(arrays, name)) as PageMessage | BytesPart
    if (message[0] === 'bytes') keep(arrays, message)
    else await serve({ windowId: this.#windowId }, message, (reply) => this.deliver(reply))
  }
}

function keep(arrays: Map<string, Buffer>, [, name, size, offset, base64]: BytesPart): void {
  const array = arrays.get(name) ?? Buffer.alloc(size)
  array.write(base64, offset, 'base64')
  arrays.set(name, array)
}

function take(arrays: Map<string, Buffer>, name: string): Buffer {
  const array = arrays.get(name)
  if (!array) throw new Error('The page has named bytes that it did not send')
  arrays.delete(name)
  return array
}

function base64(bytes: Uint8Array): string {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('base64')
}

/** Something that happens once and can be waited for, before or after. */
function signal(): { readonly given: Promise<void>; readonly give: () => void } {
  let give = (): void => undefined
  const given = new Promise<void>((resolve) => (give = resolve))
  return { given, give }
}
