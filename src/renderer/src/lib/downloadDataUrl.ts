/** Saves what a data URL holds under a file name of its own. */
export function downloadDataUrl(url: string, name: string, mimeType?: string): void {
  const link = document.createElement('a')
  link.download = name
  const inline = /^data:([^;,]*)[^,]*;base64,/.exec(url)
  if (inline) {
    const bytes = Uint8Array.from(atob(url.slice(inline[0].length)), (char) => char.charCodeAt(0))
    const type = mimeType || inline[1] || 'application/octet-stream'
    link.href = URL.createObjectURL(new Blob([bytes], { type }))
    // The browser reads it only after the click has been handled.
    setTimeout(() => URL.revokeObjectURL(link.href), 1000)
  } else {
    link.href = url
  }
  document.body.append(link)
  link.click()
  link.remove()
}
