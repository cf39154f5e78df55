/** The drawer with everything about the selected task. */
export const DETAILS_ID = 'task-details'

/** Takes the keyboard into the open drawer: to the tab that shows, or without tabs to the title. */
export function focusDetails(): void {
  const drawer = document.getElementById(DETAILS_ID)
  const place = drawer?.querySelector<HTMLElement>('[aria-selected=true]') ?? drawer?.querySelector('textarea, input')
  place?.focus({ preventScroll: true })
}
