/** Whether keys that are pressed there write something. */
export function takesText(place: EventTarget | null): boolean {
  return place instanceof Element && place.closest('input, textarea, select, [contenteditable], .xterm') !== null
}
