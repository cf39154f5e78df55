/*
 * Draws one saved MCP server as a card, with its name, transport, login state, address and a row
 * of buttons. It keeps no state: a press calls a handler from the parent, and `doing` comes back
 * down to show which button is at work. Two tables turn the transport and the login state into
 * what the chips say.
 */
import type { McpAuthStatus, McpServerView, McpTransport } from '../../../../../shared/mcp.ts'
import { Button } from '../../../kit/Button.tsx'
import { Chip } from '../../../kit/Chip.tsx'
import type { Tone } from '../../../kit/tone.ts'
import { box } from '../parts.tsx'

const TRANSPORTS: Readonly<Record<McpTransport, string>> = {
  http: 'HTTP',
  sse: 'SSE · Claude only',
  stdio: 'stdio',
}

/**
 * The Record type asks for an entry per status, so a status added to McpAuthStatus doesn't compile
 * until it has a text and a tone here.
 */
const STATUS: Readonly<Record<McpAuthStatus, { readonly text: string; readonly tone: Tone }>> = {
  ok: { text: 'Connected', tone: 'running' },
  needs_login: { text: 'Credentials needed', tone: 'muted' },
  expired: { text: 'Token expired', tone: 'muted' },
  'n/a': { text: 'No authentication', tone: 'muted' },
}

interface McpServerCardProps {
  readonly server: McpServerView
  /** The name of the action that is under way. */
  readonly doing: string | null
  readonly onTest: () => void
  readonly onLogIn: () => void
  readonly onLogOut: () => void
  readonly onEdit: () => void
  readonly onDelete: () => void
}

export function McpServerCard({ server, doing, onTest, onLogIn, onLogOut, onEdit, onDelete }: McpServerCardProps) {
  const { id, name, transport, url, command, auth, authStatus, hasSecret } = server
  const { text, tone } = STATUS[authStatus]
  // The panel names its test, login, logout and delete actions in the same form, so the two must
  // change together: for a server with id 'a', `doing` is 'test a' while its test runs. Then that
  // button is busy, and the buttons of the other cards are disabled too, as `doing` is not null.
  const button = (action: string, onClick: () => void) => ({
    size: 'sm' as const,
    busy: doing === `${action} ${id}`,
    disabled: doing !== null,
    onClick,
  })
  // A server saved as stdio has no url, so its command shows instead. The logout button serves
  // both kinds of secret and differs in its text alone.
  return (
    <article aria-label={name} className={`py-2 pr-2.5 pb-2.5 pl-3 ${box}`}>
      <header className="flex h-5 items-center gap-2">
        <h4 className="machine truncate font-ui text-fg">{name}</h4>
        <Chip>{TRANSPORTS[transport]}</Chip>
        <Chip tone={tone} className="ml-auto">
          {text}
        </Chip>
      </header>
      <p className="machine truncate text-muted select-text" title={url ?? command}>
        {url ?? command}
      </p>
      <div className="mt-2 flex gap-1.5">
        <Button {...button('test', onTest)}>Test</Button>
        {auth.kind === 'oauth' && <Button {...button('login', onLogIn)}>Log in</Button>}
        {hasSecret && auth.kind !== 'none' && (
          <Button {...button('logout', onLogOut)}>{auth.kind === 'oauth' ? 'Log out' : 'Clear token'}</Button>
        )}
        <Button {...button('edit', onEdit)}>Edit</Button>
        <Button {...button('delete', onDelete)} variant="danger" className="ml-auto">
          Delete
        </Button>
      </div>
    </article>
  )
}
