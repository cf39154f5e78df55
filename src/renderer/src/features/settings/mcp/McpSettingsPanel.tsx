/*
 * Lists the MCP servers and lets the user add, edit, test, log in to, log out of and delete them.
 * useAnswer brings the list, useAction lets one action run at a time, and useLogin follows a login
 * that waits for the browser. While a draft is open, the form takes the place of the list. After
 * an action on a server the list is asked for again, so the cards show what the core has and not a
 * guess.
 */
import { Plus } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { Button } from '../../../kit/Button.tsx'
import { EmptyState } from '../../../kit/EmptyState.tsx'
import { Notice } from '../../../kit/Notice.tsx'
import { Spinner } from '../../../kit/Spinner.tsx'
import { toast } from '../../../kit/toast.tsx'
import { useAnswer } from '../../../lib/useAnswer.ts'
import { useDraft } from '../../../store/drafts.ts'
import { ActionError } from '../parts.tsx'
import { useAction } from '../useAction.ts'
import { McpServerCard } from './McpServerCard.tsx'
import { McpServerForm } from './McpServerForm.tsx'
import { configOf, draftOf, keepsToken, type ServerDraft } from './serverDraft.ts'

/**
 * Limits the names in the toast, not the count: with 12 tools it says 12 and names the first 8.
 */
const SHOWN_TOOLS = 8

/** The user's own MCP servers: their addresses, logins, and who may use them. */
export function McpSettingsPanel() {
  const { answer: servers = [], error: listError, loading, askAgain } = useAnswer(kivo.mcp.list, [])
  // What the form was opened with, or null while the list shows. It stays as it was during
  // editing, so `close` can go back to it.
  const [opened, setOpened] = useState<ServerDraft | null>(null)
  const [written, setWritten] = useDraft(`mcp server ${opened?.server.id ?? ''}`, opened)
  // Kept nowhere but in the form.
  const [secret, setSecret] = useState('')
  // Puts the secret back into the draft, whose stored part has it blank. Null means that no form
  // is open.
  const draft = opened && written && { ...written, secret }
  const { doing, error, run } = useAction((description) => toast.error('MCP action failed', { description }))
  const login = useLogin()

  // The list is asked for again after a failure as well, since the core may have changed something
  // before it failed. `finally` passes the rejection on, so `run` still reports it.
  const act = (name: string, work: () => Promise<unknown>): void => {
    run(name, () => work().finally(askAgain))
  }
  // Goes through `run` so that no form opens while another action is under way.
  const edit = (next: ServerDraft): void => {
    run('edit', async () => setOpened(next))
  }
  // Splits the draft in two: the secret goes into the state of this component, and the stored
  // draft gets an empty one. Both halves have to be set, or the form would show an old value.
  const change = (next: ServerDraft): void => {
    setSecret(next.secret)
    setWritten({ ...next, secret: '' })
  }
  // Overwrites the stored draft with the starting one, so the edits are gone after both Cancel and
  // a successful save. The secret is emptied too, or it would turn up in the next form.
  const close = (): void => {
    setWritten(opened)
    setSecret('')
    setOpened(null)
  }
  const test = async (id: string): Promise<void> => {
    const result = await kivo.mcp.test(id)
    // A failed test comes back as a value. Thrown, it takes the same way as other failures, to the
    // toast and the line above the list.
    if (!result.ok) throw new Error(result.error)
    toast.success(`Connected · ${result.toolCount} tools`, {
      description: result.toolNames.slice(0, SHOWN_TOOLS).join(', '),
    })
  }
  const save = async (edited: ServerDraft, andLogIn: boolean): Promise<void> => {
    // An environment that is no valid JSON makes configOf throw here, before anything is sent. The
    // form is closed after the save has succeeded, so a failure leaves the typed text in place. An
    // empty secret goes out as undefined.
    const { id } = await kivo.mcp.save(configOf(edited), edited.secret || undefined)
    close()
    // Asked for before the login, which can wait long for the user; the new server is in the list
    // meanwhile.
    askAgain()
    // The panel may have gone while the save ran, and then no login is started.
    if (andLogIn && login.isWanted()) await login.start(id)
    else toast.success('MCP server saved')
  }

  return (
    <section aria-label="MCP servers" className="grid gap-3">
      <p className="text-sm text-muted">
        Connect tools once and choose which projects can use them. New agent runs use these connections.
      </p>
      <ActionError>{error || (listError === null ? '' : 'Could not load MCP servers.')}</ActionError>
      {login.server !== null && (
        <div role="status">
          <Notice
            icon={<Spinner />}
            className="items-center"
            action={
              <Button size="sm" onClick={login.cancel}>
                Cancel login
              </Button>
            }
          >
            Finish logging in in your browser…
          </Notice>
        </div>
      )}
      {draft ? (
        <McpServerForm
          draft={draft}
          onChange={change}
          keepsToken={keepsToken(draft.server, servers)}
          doing={doing}
          onSave={(andLogIn) => act(andLogIn ? 'save and log in' : 'save', () => save(draft, andLogIn))}
          onCancel={close}
        />
      ) : (
        <>
          <Button
            variant="primary"
            className="justify-self-start"
            icon={<Plus />}
            disabled={doing !== null}
            onClick={() => edit(draftOf())}
          >
            Add MCP server
          </Button>
          {servers.length === 0 && !loading && listError === null && (
            <EmptyState>No MCP servers yet. Add a server URL to get started.</EmptyState>
          )}
          {servers.map((server) => {
            const { id } = server
            return (
              <McpServerCard
                key={id}
                server={server}
                doing={doing}
                onTest={() => act(`test ${id}`, () => test(id))}
                onLogIn={() => act(`login ${id}`, () => login.start(id))}
                onLogOut={() => act(`logout ${id}`, () => kivo.mcp.logout(id))}
                onEdit={() => edit(draftOf(server))}
                onDelete={() => act(`delete ${id}`, () => kivo.mcp.delete(id))}
              />
            )
          })}
        </>
      )}
    </section>
  )
}

interface Login {
  /** The one that waits for the user. */
  readonly server: string | null
  readonly start: (id: string) => Promise<void>
  readonly cancel: () => void
  /** Nobody could finish a login whose panel has gone. */
  readonly isWanted: () => boolean
}

/**
 * Keeps the waiting server twice: as state, to draw the notice, and in a ref, for `cancel`. The
 * cleanup below belongs to the first render, where the state is still null; through the ref it
 * finds the login that is pending now.
 */
function useLogin(): Login {
  const [server, setServer] = useState<string | null>(null)
  const pending = useRef<string | null>(null)
  const isShown = useRef(false)
  const cancel = (): void => {
    // The login itself tells that it has been cancelled.
    if (pending.current !== null) kivo.mcp.cancelLogin(pending.current).catch(() => undefined)
  }
  useEffect(() => {
    // Set in the effect and not just as a starting value, because React's Strict Mode runs the
    // cleanup and then the effect once more in development.
    isShown.current = true
    return () => {
      // Comes before `cancel`, so a login that still succeeds brings no toast after the panel has
      // gone.
      isShown.current = false
      cancel()
    }
  }, [])
  // Resolves when the login is done. A failed or cancelled one rejects and reaches `run` through
  // the caller, while `finally` takes the notice away in either case.
  const start = async (id: string): Promise<void> => {
    pending.current = id
    setServer(id)
    try {
      await kivo.mcp.login(id)
      if (isShown.current) toast.success('MCP server connected')
    } finally {
      pending.current = null
      setServer(null)
    }
  }
  return { server, start, cancel, isWanted: () => isShown.current }
}
