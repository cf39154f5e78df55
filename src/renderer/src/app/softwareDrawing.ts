/** What draws in place of a graphics card, by the names that they give themselves. */
const SOFTWARE = /swiftshader|llvmpipe|softpipe|software|basic render/i

/** Without a graphics card a blurred backdrop costs a second for each key: the styles leave it out then. */
export function markSoftwareDrawing(): void {
  const context = document.createElement('canvas').getContext('webgl')
  const names = context?.getExtension('WEBGL_debug_renderer_info')
  const renderer = names && String(context?.getParameter(names.UNMASKED_RENDERER_WEBGL))
  document.documentElement.toggleAttribute('data-software-drawing', !context || SOFTWARE.test(renderer ?? ''))
  context?.getExtension('WEBGL_lose_context')?.loseContext()
}
