/*
 * Shows the form for a new or an existing MCP server. It holds no draft of its own: an edit builds
 * a whole new ServerDraft from the one in the props and hands it to `onChange`, and the parent
 * passes it back down to be drawn. The transport decides which half shows, command fields or an
 * address with its authentication. Saving goes up through `onSave`, which takes no draft, as the
 * parent has the latest one already.
 */
import { useId, type ReactNode } from 'react'
import type { McpAuth, McpServerConfig, McpTransport } from '../../../../../shared/mcp.ts'
import { Button } from '../../../kit/Button.tsx'
import { Checkbox } from '../../../kit/Checkbox.tsx'
import { Input } from '../../../kit/Input.tsx'
import { Label } from '../../../kit/Label.tsx'
import { Select } from '../../../kit/Select.tsx'
import { Textarea } from '../../../kit/Textarea.tsx'
import { newAuth, withTransport, type ServerDraft } from './serverDraft.ts'

interface McpServerFormProps {
  readonly draft: ServerDraft
  /**
   * Takes the complete next draft and not a patch, so a caller has to spread the old one or it
   * loses the other fields.
   */
  readonly onChange: (draft: ServerDraft) => void
  /** The saved token stays when the field for it is left empty. */
  readonly keepsToken: boolean
  /** The name of the action that is under way. */
  readonly doing: string | null
  /**
   * False from submitting the form, true from the button that goes on to the browser login.
   */
  readonly onSave: (andLogIn: boolean) => void
  readonly onCancel: () => void
}

/**
 * Fully controlled: if `onChange` didn't lead to a new `draft`, the fields would not move while
 * the user types. While any action is under way, Save, Cancel and the login button are disabled,
 * and the one whose name equals `doing` shows as busy.
 */
export function McpServerForm({ draft, onChange, keepsToken, doing, onSave, onCancel }: McpServerFormProps) {
  // Arguments and environment are edited as plain text beside the config, because half-typed JSON
  // such as '{' can't be parsed. configOf turns both into values at the time of saving.
  const { server, args, env } = draft
  // A stdio server has no url once it is saved. The default keeps the address field controlled
  // after a switch to a remote transport, and lets the login button treat a missing address like
  // an empty one.
  const { name, transport, command, auth, url = '' } = server
  // Lays the given fields over the config and leaves the secret, arguments and environment alone.
  // It is for fields of the config itself; `args` and `env` of the draft go through `onChange`
  // directly.
  const change = (fields: Partial<McpServerConfig>): void => onChange({ ...draft, server: { ...server, ...fields } })
  // A switch of transport goes through withTransport, as stdio also sets the authentication to
  // 'none', which takes the login button away. Going from http with OAuth to stdio and back
  // therefore ends at 'none', and the user picks a kind again. A typed address survives that round
  // trip, since configOf drops it no sooner than on saving. The permission boxes fall back to
  // false where the config lacks the field, so absent reads as not allowed.
  return (
    <form
      aria-label={server.id ? `Edit ${name}` : 'New MCP server'}
      className="grid gap-3"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault()
        // The browser fires submit after its own checks of `required`, `pattern` and the url type
        // have passed, so a press of Save with a name like 'my tools' doesn't get here: the space
        // is not in the pattern.
        onSave(false)
      }}
    >
      <div className="grid grid-cols-2 gap-4">
        <Field label="Name">
          {(id) => (
            <Input
              id={id}
              aria-label="MCP server name"
              autoFocus
              required
              pattern="[a-zA-Z0-9_\-]{1,40}"
              maxLength={40}
              placeholder="my-tools"
              title="Letters, digits, _ and -"
              className="machine"
              value={name}
              onChange={(event) => change({ name: event.target.value })}
            />
          )}
        </Field>
        <Field label="Transport">
          {(id) => (
            <Select
              id={id}
              aria-label="Transport"
              value={transport}
              onChange={(value) => onChange({ ...draft, server: withTransport(server, value as McpTransport) })}
            >
              <option value="http">Streamable HTTP</option>
              <option value="sse">Legacy SSE (Claude only)</option>
              <option value="stdio">Local command (stdio)</option>
            </Select>
          )}
        </Field>
      </div>
      {transport === 'stdio' ? (
        <>
          <Field label="Command">
            {(id) => (
              <Input
                id={id}
                aria-label="Command"
                required
                placeholder="npx"
                className="machine"
                value={command ?? ''}
                onChange={(event) => change({ command: event.target.value })}
              />
            )}
          </Field>
          <Field label="Arguments · one per line">
            {(id) => (
              <Textarea
                id={id}
                aria-label="Arguments"
                rows={3}
                placeholder={'-y\n@vendor/mcp-server'}
                className="machine"
                value={args}
                onChange={(event) => onChange({ ...draft, args: event.target.value })}
              />
            )}
          </Field>
          <Field label="Environment · non-secret JSON values only">
            {(id) => (
              <Textarea
                id={id}
                aria-label="Environment"
                rows={3}
                className="machine"
                value={env}
                onChange={(event) => onChange({ ...draft, env: event.target.value })}
              />
            )}
          </Field>
        </>
      ) : (
        <>
          <Field label="Server URL">
            {(id) => (
              <Input
                id={id}
                aria-label="Server URL"
                type="url"
                required
                placeholder="https://tools.example.com/mcp"
                className="machine"
                value={url}
                onChange={(event) => change({ url: event.target.value })}
              />
            )}
          </Field>
          <Authentication draft={draft} onChange={onChange} keepsToken={keepsToken} />
        </>
      )}
      <div className="mt-1 grid justify-items-start gap-2.5">
        <Checkbox checked={server.enabledByDefault} onChange={(enabledByDefault) => change({ enabledByDefault })}>
          Enable for projects by default
        </Checkbox>
        <Checkbox
          checked={server.allowReadOnlyRoles ?? false}
          onChange={(allowReadOnlyRoles) => change({ allowReadOnlyRoles })}
          hint="MCP tools can change external services even when the agent cannot edit local files."
        >
          Allow chat, orchestrator and reviewer to use this server
        </Checkbox>
        <Checkbox
          checked={server.allowAgent ?? false}
          onChange={(allowAgent) => change({ allowAgent })}
          hint="MCP tools can read and write external services without kIVO approval. Only enable for servers you trust in Agent mode."
        >
          Allow in Agent mode
        </Checkbox>
      </div>
      <div className="mt-1 flex gap-2">
        <Button type="submit" variant="primary" busy={doing === 'save'} disabled={doing !== null}>
          Save
        </Button>
        {auth.kind === 'oauth' && (
          <Button
            busy={doing === 'save and log in'}
            disabled={doing !== null || name === '' || url === ''}
            onClick={() => onSave(true)}
          >
            Save and log in
          </Button>
        )}
        <Button variant="ghost" disabled={doing !== null} onClick={onCancel}>
          Cancel
        </Button>
      </div>
    </form>
  )
}

/**
 * Picked from the props of the form, so the two can't drift apart in type.
 */
type AuthenticationProps = Pick<McpServerFormProps, 'draft' | 'onChange' | 'keepsToken'>

/**
 * Used for remote transports alone. It edits `server.auth` and the secret, which lies beside the
 * config in the draft and not in it.
 */
function Authentication({ draft, onChange, keepsToken }: AuthenticationProps) {
  const { server, secret } = draft
  const { auth } = server
  // Replaces the whole auth and keeps the secret typed so far. Since nothing is merged here,
  // callers pass on the fields they want to keep, as the header name does with `...auth`.
  const change = (next: McpAuth): void => onChange({ ...draft, server: { ...server, auth: next } })
  // Choosing another kind starts from newAuth and empties the secret, so a token typed for one
  // kind is not saved under another. Going from a saved 'X-API-Key' header to bearer and back
  // gives an equal auth again, so `keepsToken` turns true once more and the hint returns; another
  // header name would have been replaced by 'X-API-Key'. Bearer and header share one secret field.
  // OAuth has none, because its login happens in the browser.
  return (
    <>
      <Field label="Authentication">
        {(id) => (
          <Select
            id={id}
            aria-label="Authentication"
            value={auth.kind}
            onChange={(kind) =>
              onChange({ ...draft, secret: '', server: { ...server, auth: newAuth(kind as McpAuth['kind']) } })
            }
          >
            <option value="oauth">OAuth · log in with your browser</option>
            <option value="bearer">Bearer token</option>
            <option value="header">Custom header</option>
            <option value="none">None</option>
          </Select>
        )}
      </Field>
      {auth.kind === 'header' && (
        <Field label="Header name">
          {(id) => (
            <Input
              id={id}
              aria-label="Header name"
              required
              className="machine"
              value={auth.headerName}
              onChange={(event) => change({ ...auth, headerName: event.target.value })}
            />
          )}
        </Field>
      )}
      {(auth.kind === 'bearer' || auth.kind === 'header') && (
        <Field label="Token / header value" {...(keepsToken && { hint: 'Saved · leave blank to keep' })}>
          {(id) => (
            <Input
              id={id}
              aria-label="Token or header value"
              type="password"
              autoComplete="new-password"
              placeholder={keepsToken ? 'Saved' : 'Paste token'}
              value={secret}
              onChange={(event) => onChange({ ...draft, secret: event.target.value })}
            />
          )}
        </Field>
      )}
      {auth.kind === 'oauth' && (
        <div className="grid grid-cols-2 gap-4">
          <Field label="Client ID · optional">
            {(id) => (
              <Input
                id={id}
                aria-label="OAuth client ID"
                placeholder="Automatically registered when supported"
                value={auth.clientId ?? ''}
                onChange={(event) => change(withText(auth, 'clientId', event.target.value))}
              />
            )}
          </Field>
          <Field label="Scopes · optional, space separated">
            {(id) => (
              <Input
                id={id}
                aria-label="OAuth scopes"
                value={auth.scopes ?? ''}
                onChange={(event) => change(withText(auth, 'scopes', event.target.value))}
              />
            )}
          </Field>
        </div>
      )}
    </>
  )
}

/** An empty text takes the field away. */
function withText(auth: Extract<McpAuth, { kind: 'oauth' }>, field: 'clientId' | 'scopes', text: string): McpAuth {
  // Takes the named field out and keeps the rest: with { kind: 'oauth', clientId: 'x', scopes:
  // 'read' } and 'clientId', `others` is { kind: 'oauth', scopes: 'read' }.
  const { [field]: _before, ...others } = auth
  // The field has to be absent and not '': isSameAuth compares field by field, so an empty string
  // would count as a change against a saved auth that never had it. Spaces alone are kept as text.
  return text === '' ? others : { ...others, [field]: text }
}

/**
 * A label with one control under it.
 */
interface FieldProps {
  readonly label: string
  readonly hint?: string
  /**
   * A function and not an element, because the id is made inside Field and both the label and the
   * control need it.
   */
  readonly children: (id: string) => ReactNode
}

/**
 * The rest object holds `hint` when the caller gave one and is empty otherwise, so Label gets no
 * hint prop at all in that case. Another optional prop added to FieldProps would also land in it
 * and reach Label unless it is taken out here.
 */
function Field({ label, children, ...hint }: FieldProps) {
  // Differs between Field instances, so a label points at its own control even with several fields
  // on the page.
  const id = useId()
  return (
    <div>
      <Label htmlFor={id} {...hint}>
        {label}
      </Label>
      {children(id)}
    </div>
  )
}
