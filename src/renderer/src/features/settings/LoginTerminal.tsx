import { useEffect, useRef, useState } from 'react'
import { addFit, afterFont, createTerminalEmulator, openTerminalEmulator } from '../../components/terminal/emulator.ts'
import { Button } from '../../kit/Button.tsx'
import { loginOf, watchLogin } from './logins.ts'

interface LoginTerminalProps {
  readonly id: string
  readonly title: string
  readonly onClose: () => void
}

/** The tool's own login. It goes on when this view is gone. */
export function LoginTerminal({ id, title, onClose }: LoginTerminalProps) {
  const frame = useRef<HTMLElement>(null)
  const host = useRef<HTMLDivElement>(null)
  const [exitCode, setExitCode] = useState(() => loginOf(id).exitCode)
  useEffect(() => {
    frame.current?.scrollIntoView({ block: 'nearest' })
  }, [])
  useEffect(() => {
    let end: (() => void) | undefined
    let gone = false
    afterFont(() => {
      if (!gone && host.current) end = showLogin(id, host.current, setExitCode)
    })
    return () => {
      gone = true
      end?.()
    }
  }, [id])
  const close = (): void => {
    // One that ends by itself just now needs no end.
    if (exitCode === undefined) kivo.terminal.kill(id).catch(() => undefined)
    onClose()
  }
  return (
    <section
      ref={frame}
      aria-label={`Log in · ${title}`}
      className="mt-3 overflow-hidden rounded-md border border-line-strong bg-black/16"
    >
      <header className="flex h-10 items-center gap-2 pr-2 pl-3">
        <h3 className="truncate font-title">Log in · {title}</h3>
        <p role="status" className="truncate text-sm text-muted">
          {statusText(exitCode)}
        </p>
        <Button size="sm" aria-label="Close login" className="ml-auto" onClick={close}>
          {exitCode === undefined ? 'Cancel' : 'Close'}
        </Button>
      </header>
      <div className="bg-sunken pt-1 pr-1 pb-2 pl-3">
        <div ref={host} className="h-[260px] overflow-hidden" />
      </div>
    </section>
  )
}

function statusText(exitCode: number | undefined): string {
  if (exitCode === undefined) return 'Follow the steps below; a browser window may open.'
  return exitCode === 0 ? 'Finished.' : `Exited with code ${exitCode}.`
}

/** Draws the whole login and lets the user type into it. Gives what takes the terminal away again. */
function showLogin(id: string, host: HTMLElement, onEnd: (code: number) => void): () => void {
  const runs = (): boolean => loginOf(id).exitCode === undefined
  // Every key belongs to the login, but for the way out; once it has ended, all belong to the settings.
  const terminal = createTerminalEmulator((event) => !runs() || (event.key === 'Tab' && event.shiftKey))
  const fit = addFit(terminal)
  openTerminalEmulator(terminal, host)

  const { text, drawn, exitCode } = loginOf(id)
  // What the old text seems to answer was answered when it was new.
  let old = drawn > 0
  terminal.write(text.slice(0, drawn), () => {
    old = false
  })
  terminal.write(text.slice(drawn))
  const end = (code: number): void => terminal.write(`\r\n\x1b[2m[login process exited with code ${code}]\x1b[0m\r\n`)
  if (exitCode !== undefined) end(exitCode)
  const unwatch = watchLogin(id, {
    onData: (data) => terminal.write(data),
    onExit: (code) => {
      end(code)
      onEnd(code)
    },
  })

  terminal.onData((data) => {
    if (!old && runs()) kivo.terminal.write(id, data)
  })
  const tellSize = (): void => {
    if (runs()) kivo.terminal.resize(id, terminal.cols, terminal.rows)
  }
  terminal.onResize(tellSize)
  const fitToHost = (): void => {
    // An element out of sight has no size to fit to.
    if (host.offsetHeight > 0) fit.fit()
  }
  const resized = new ResizeObserver(fitToHost)
  resized.observe(host)
  const frame = requestAnimationFrame(() => {
    fitToHost()
    // The program began at a size of its own.
    tellSize()
    terminal.focus()
  })
  return () => {
    cancelAnimationFrame(frame)
    resized.disconnect()
    unwatch()
    terminal.dispose()
  }
}
