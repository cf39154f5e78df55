/** The drawer with everything about the selected task. */
export const DETAILS_ID = 'task-details'

/** Takes the keyboard into the open drawer: to the answer that it waits for, the tab that shows, or else the title. */
export function focusDetails(): void {
  const drawer = document.getElementById(DETAILS_ID)
  const places = ['[data-autofocus]', '[aria-selected=true]', 'textarea, input']
  const place = places.map((selector) => drawer?.querySelector<HTMLElement>(selector)).find(Boolean)
  place?.focus({ preventScroll: true })
}
