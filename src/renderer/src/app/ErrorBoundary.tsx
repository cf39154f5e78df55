/*
 * Shows a notice with the error text in place of children that throw while they are drawn. React
 * passes the error to `getDerivedStateFromError`, `render` then chooses by `crash`, and the button
 * clears it so that the children are mounted afresh. Errors from event handlers and promises do
 * not arrive here by themselves.
 */
import { Component, type ReactNode } from 'react'
import { errorText } from '../../../shared/texts.ts'
import { Button } from '../kit/Button.tsx'
import { Notice } from '../kit/Notice.tsx'

interface ErrorBoundaryProps {
  /** What the user calls the screen inside. */
  readonly label: string
  readonly children: ReactNode
}

interface State {
  /** Anything can be thrown, nothing included. */
  readonly crash: { readonly error: unknown } | null
}

/** A screen that crashes takes nothing else with it. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, State> {
  override state: State = { crash: null }

  static getDerivedStateFromError(error: unknown): State {
    return { crash: { error } }
  }

  override render(): ReactNode {
    // Tests the wrapper and not the error: after `throw null` the state is `{ error: null }`,
    // which still counts as a crash.
    if (!this.state.crash) return this.props.children
    return (
      <div role="alert" className="p-3">
        <Notice
          tone="failed"
          title={`${this.props.label} crashed`}
          action={
            <Button size="sm" onClick={() => this.setState({ crash: null })}>
              Try again
            </Button>
          }
        >
          <pre className="machine mt-0.5 max-h-60 overflow-auto whitespace-pre-wrap select-text">
            {errorText(this.state.crash.error)}
          </pre>
        </Notice>
      </div>
    )
  }
}
