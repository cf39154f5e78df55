/** Which connected phones are in use. One that has never told counts as in use, so that it gets live events. */
const foregrounds = new Map<string, boolean>()

export function setPhoneForeground(id: string, foreground: boolean): { readonly foreground: boolean } {
  foregrounds.set(id, foreground)
  return { foreground }
}

export function isPhoneBackgrounded(id: string): boolean {
  return foregrounds.get(id) === false
}

/** Forgets one phone, or all of them. */
export function clearPhonePresence(id?: string): void {
  if (id === undefined) foregrounds.clear()
  else foregrounds.delete(id)
}
