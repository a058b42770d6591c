let hasGraphics: boolean | undefined

/** Drawing through a graphics card that is only played by the processor would be slower than plain text. */
export function canDrawFast(): boolean {
  if (hasGraphics !== undefined) return hasGraphics
  const context = document
    .createElement('canvas')
    .getContext('webgl2', { failIfMajorPerformanceCaveat: true })
  // Some browsers play the card without saying so.
  const info = context?.getExtension('WEBGL_debug_renderer_info')
  const name = info && String(context!.getParameter(info.UNMASKED_RENDERER_WEBGL))
  context?.getExtension('WEBGL_lose_context')?.loseContext()
  return (hasGraphics = !!name && !/swiftshader|llvmpipe|software/i.test(name))
}

// A page that shows a terminal later needn't wait for that answer then.
requestIdleCallback(canDrawFast)

/**
 * When it draws plain text, the widget first measures each character that it shows. Behind a shadow root the page's style
 * rules needn't be asked again every time, which makes that five times as fast.
 */
export function measureApart(place: HTMLElement): void {
  const measuring = place.querySelector('.xterm-width-cache-measure-container')
  const apart = document.createElement('div')
  apart.style.cssText = 'position: absolute; width: 0; height: 0; overflow: hidden; visibility: hidden'
  measuring?.replaceWith(apart)
  if (measuring) apart.attachShadow({ mode: 'open' }).append(measuring)
}
