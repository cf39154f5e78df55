/** Whether the user can see the page, and when that may have changed. */
export interface PageAttention {
  readonly isVisible: () => boolean
  readonly hasFocus: () => boolean
  readonly onFocus: (listener: () => void) => () => void
  readonly onBlur: (listener: () => void) => () => void
  readonly onVisibilityChange: (listener: () => void) => () => void
}

/** Reports which project's chat the user is looking at: now, and whenever the window gains or loses attention. */
export function bindChatViewState(
  setViewState: (projectId: string | null) => void,
  getVisibleProjectId: () => string | null,
  page: PageAttention,
): { readonly report: () => void; readonly dispose: () => void } {
  const report = (): void => setViewState(page.isVisible() && page.hasFocus() ? getVisibleProjectId() : null)
  const unsubscribe = [page.onFocus(report), page.onBlur(report), page.onVisibilityChange(report)]
  report()
  return {
    report,
    dispose: () => {
      for (const end of unsubscribe) end()
    },
  }
}
