/*
 * Lets the user save, test, change and remove the OpenRouter key. What is drawn follows the
 * connection given by the parent: without a key the form stands alone, with one there is a status
 * line with buttons, and the form opens on demand. OpenRouterKey holds the typed text for both
 * places and hands its work to perform under the names 'key', 'test' and 'remove key'. Those names
 * come back as doing and decide which button looks busy.
 */
import { useState } from 'react'
import type { OpenRouterConnection } from '../../../../shared/openrouterViews.ts'
import { ask } from '../../kit/ask.tsx'
import { Button } from '../../kit/Button.tsx'
import { Input } from '../../kit/Input.tsx'
import { Label } from '../../kit/Label.tsx'
import { cn } from '../../lib/cn.ts'
import { KeyPageLink } from './KeyPageLink.tsx'
import type { Perform } from './useAction.ts'
import { box } from './parts.tsx'
import type { Action } from './useAction.ts'

interface OpenRouterKeyProps {
  readonly connection: OpenRouterConnection
  readonly doing: Action['doing']
  readonly perform: Perform
  readonly className?: string
}

export function OpenRouterKey({ connection, doing, perform, className }: OpenRouterKeyProps) {
  // Kept here and not in KeyForm, so that close can empty it. The typed key should not outlast its
  // use.
  const [key, setKey] = useState('')
  const [changing, setChanging] = useState(false)
  const close = (): void => {
    setKey('')
    setChanging(false)
  }
  const save = (): void => {
    const trimmed = key.trim()
    // Spaces alone are no key. The submit button is disabled for them as well, by the same trimmed
    // comparison.
    if (trimmed === '') return
    const work = async (): Promise<void> => {
      await kivo.openrouter.saveKey({ key: trimmed })
      // Comes after the save and before the models are fetched: a failed save leaves the typed key
      // in place for another try, while the form does not wait for the model list.
      close()
      await kivo.openrouter.refreshModels()
    }
    perform('key', work, 'Key saved securely.')
  }
  const test = (): void => {
    const work = async (): Promise<void> => {
      const { status, message } = await kivo.openrouter.test()
      // The test reports a bad connection as a status in its answer. Throwing turns that into a
      // rejection, so perform does not take it for a success.
      if (status !== 'ok') throw new Error(message ?? 'Connection test unavailable.')
    }
    perform('test', work, 'Connection tested successfully · no paid request.')
  }
  const remove = async (): Promise<void> => {
    const agreed = await ask({
      title: 'Remove the saved OpenRouter key?',
      description: 'Spending history is preserved.',
      confirm: 'Remove key',
      danger: true,
    })
    // Up to here nothing has changed, so a refusal leaves even a half-typed new key as it was.
    if (!agreed) return
    // Closes the form for changing the key, as there will soon be no key to change.
    close()
    perform('remove key', kivo.openrouter.removeKey, 'Key removed. Spending history is preserved.')
  }
  // Shared by both forms, which differ in placeholder, button text and surroundings. Without
  // secure storage only saving is locked; testing and removing stay possible.
  const form = { value: key, onChange: setKey, onSave: save, doing, locked: !connection.secureStorage }
  return (
    <section aria-label="API key" className={className}>
      {!connection.secureStorage && (
        <p role="alert" className="mb-2 text-sm text-failed">
          Secure storage is unavailable. Unlock your system keychain to save or use a key.
        </p>
      )}
      {connection.hasKey ? (
        <div className={box}>
          <div className="flex h-11 items-center gap-2 pr-[9px] pl-3">
            <ConnectionStatus connection={connection} />
            <Button size="sm" busy={doing === 'test'} disabled={doing !== null} onClick={test}>
              Test connection
            </Button>
            <Button size="sm" disabled={doing !== null || changing} onClick={() => setChanging(true)}>
              Change key
            </Button>
            <Button
              size="sm"
              variant="danger"
              busy={doing === 'remove key'}
              disabled={doing !== null}
              onClick={() => void remove().catch(console.error)}
            >
              Remove key
            </Button>
          </div>
          {changing && (
            <KeyForm {...form} autoFocus placeholder="New API key" submit="Save" className="px-3 pb-3">
              <Button variant="ghost" disabled={doing !== null} onClick={close}>
                Cancel
              </Button>
            </KeyForm>
          )}
        </div>
      ) : (
        <>
          <Label htmlFor="openrouter-key">API key</Label>
          <KeyForm {...form} id="openrouter-key" placeholder="sk-or-…" submit="Save key" />
          <p className="mt-1.5 text-sm text-faint">
            The key is stored securely on this device. <KeyPageLink>Get a key at OpenRouter</KeyPageLink>
          </p>
        </>
      )}
    </section>
  )
}

/**
 * A status without an entry gets the faint dot, among them 'untested'.
 */
const DOTS: Partial<Record<OpenRouterConnection['status'], string>> = { ok: 'bg-running', invalid: 'bg-failed' }

function ConnectionStatus({ connection: { status, message } }: { readonly connection: OpenRouterConnection }) {
  // These two have a fixed text. For any other status the message of the connection is shown, in
  // the failure colour if it is 'invalid'.
  const texts = { ok: 'Connected', untested: 'Key saved · not tested' }
  return (
    <p
      role="status"
      className={cn('mr-auto flex min-w-0 items-center gap-[9px]', status === 'invalid' && 'text-failed')}
    >
      <i aria-hidden className={cn('size-[7px] flex-none rounded-full', DOTS[status] ?? 'bg-faint')} />
      <span className="line-clamp-2">{status === 'ok' || status === 'untested' ? texts[status] : message}</span>
    </p>
  )
}

interface KeyFormProps {
  readonly value: string
  readonly onChange: (value: string) => void
  readonly onSave: () => void
  /**
   * Any running action disables the submit button, but only 'key' makes it look busy.
   */
  readonly doing: Action['doing']
  /** There is no safe place for a key. */
  readonly locked: boolean
  readonly placeholder: string
  readonly submit: string
  /**
   * Needed where a separate label points to the field; the field also carries its own aria-label.
   */
  readonly id?: string
  readonly autoFocus?: boolean
  readonly className?: string
  /**
   * Placed after the submit button, such as the Cancel button when a key is being changed.
   */
  readonly children?: React.ReactNode
}

/**
 * Holds no state of its own: the text comes in as value and each keystroke goes out through
 * onChange.
 */
function KeyForm({
  value,
  onChange,
  onSave,
  doing,
  locked,
  placeholder,
  submit,
  id,
  autoFocus,
  className,
  children,
}: KeyFormProps) {
  return (
    <form
      className={cn('flex gap-2', className)}
      onSubmit={(event) => {
        // Keeps the browser from submitting the form itself, which would reload the window and
        // lose its state.
        event.preventDefault()
        onSave()
      }}
    >
      <Input
        id={id}
        type="password"
        aria-label="OpenRouter API key"
        autoComplete="new-password"
        spellCheck={false}
        maxLength={512}
        autoFocus={autoFocus}
        placeholder={placeholder}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
      <Button
        type="submit"
        variant="primary"
        busy={doing === 'key'}
        disabled={doing !== null || locked || value.trim() === ''}
      >
        {submit}
      </Button>
      {children}
    </form>
  )
}
