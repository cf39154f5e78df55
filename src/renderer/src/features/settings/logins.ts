import { subscriptionLoginTerminalId } from '../../../../shared/terminalIds.ts'
import type { AccountLogin } from '../../../../shared/types.ts'

/** The login of an account, as far as the window has heard of it. */
interface Login {
  readonly text: string
  /** How much of the text an emulator has drawn before. What it asked the terminal has been answered then. */
  readonly drawn: number
  /** Absent while the program runs. */
  readonly exitCode?: number
}

interface LoginView {
  readonly onData: (data: string) => void
  readonly onExit: (code: number) => void
}

const LIMIT = 262_144
const PREFIX = subscriptionLoginTerminalId('')
const UNHEARD: Login = { text: '', drawn: 0 }

/** Kept for as long as the window lives: a login goes on while the settings are closed. */
const logins = new Map<string, Login>()
const views = new Map<string, Set<LoginView>>()

kivo.on.terminalData(({ id, data }) => {
  if (!id.startsWith(PREFIX)) return
  const { text, drawn } = loginOf(id)
  const whole = text + data
  const dropped = Math.max(0, whole.length - LIMIT)
  const watching = views.get(id)
  logins.set(id, {
    text: whole.slice(dropped),
    drawn: watching ? whole.length - dropped : Math.max(0, drawn - dropped),
  })
  watching?.forEach((view) => view.onData(data))
})

kivo.on.terminalExit(({ id, code }) => {
  if (!id.startsWith(PREFIX)) return
  logins.set(id, { ...loginOf(id), exitCode: code })
  views.get(id)?.forEach((view) => view.onExit(code))
})

export function loginOf(id: string): Login {
  return logins.get(id) ?? UNHEARD
}

/**
 * Takes over what the core answers to "log in": the output of a login that still runs, or nothing of one that has just
 * begun. Answers and events arrive in order, so that whatever was heard before is part of it or older.
 */
export function joinLogin({ terminalId, buffer }: AccountLogin): void {
  const { drawn, exitCode } = loginOf(terminalId)
  const known = exitCode === undefined && logins.has(terminalId)
  // Text that this window has not heard was drawn before the window was loaded again.
  logins.set(terminalId, { text: buffer, drawn: known ? Math.min(drawn, buffer.length) : buffer.length })
}

/** Follows a login from here on. Gives what ends that. */
export function watchLogin(id: string, view: LoginView): () => void {
  const watching = views.get(id) ?? new Set()
  views.set(id, watching.add(view))
  const login = loginOf(id)
  logins.set(id, { ...login, drawn: login.text.length })
  return () => {
    watching.delete(view)
    if (watching.size === 0) views.delete(id)
  }
}
