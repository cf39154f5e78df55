type Keys = ReadonlyMap<string, string>

/** Chromium's own. */
interface Keyboard {
  readonly getLayoutMap: () => Promise<Keys>
}

/** What each key writes alone, by its place. */
let plainKeys: Keys = new Map()

/** The user may have changed the layout elsewhere. */
export function readKeyboardLayout(): void {
  const { keyboard } = navigator as unknown as { readonly keyboard?: Keyboard }
  keyboard
    ?.getLayoutMap()
    .then((keys) => (plainKeys = keys))
    .catch(() => undefined)
}

/**
 * Whether a key of a Mac that is pressed with Option writes a sign that programs are made of, which many layouts have
 * nowhere else: "|" and "@" in Germany, "#" in Britain. "~" begins there as an accent, with which "[" has no key either.
 */
export function writesSign({ key, code }: Pick<KeyboardEvent, 'key' | 'code'>, keys = plainKeys): boolean {
  if (key === 'Dead') return keys.size > 0 && ![...keys.values()].includes('[')
  return /^[!-/:-@[-`{-~]$/.test(key) && keys.get(code) !== key
}
