/** A link never leads the window away: web addresses open in the user's own browser, all else goes nowhere. */
export function handLinksOn(open: (url: string) => void): void {
  const onClick = (event: MouseEvent): void => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement)
    if (!link?.href) return
    // Places within the page and files that the page itself made for saving stay with it.
    if (link.hasAttribute('download') || link.getAttribute('href')?.startsWith('#')) return
    event.preventDefault()
    handOn(link.href)
  }
  const handOn = (url: string): void => {
    if (/^https?:/i.test(url) && new URL(url).origin !== location.origin) open(url)
  }
  // Before the page's own listeners, which may keep a click on a link from reaching us.
  addEventListener('click', onClick, { capture: true })
  addEventListener('auxclick', onClick, { capture: true })
  window.open = (url) => {
    if (url !== undefined) handOn(new URL(url, location.href).href)
    return null
  }
}
