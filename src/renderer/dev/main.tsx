// The window without its core, on invented data. Served to developers only; "?kit" shows the components alone.
import './install.ts'
if (new URLSearchParams(location.search).has('kit')) {
  const { showKit } = await import('./showKit.tsx')
  showKit()
} else {
  await import('../src/main.tsx')
}
