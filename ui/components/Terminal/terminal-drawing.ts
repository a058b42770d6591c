import type { Terminal } from '@xterm/xterm'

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

interface ScrollingCore {
  _core: {
    _viewport: {
      _sync: (row?: number) => void
      scrollLines: (count: number) => void
      scrollToLine: (line: number, isInstant?: boolean) => void
    }
  }
}

/** The widget moves its scroll bar with each line that comes in, which takes longer than the line; once for all is enough. */
export function moveScrollBarOnce(terminal: Terminal): void {
  const viewport = (terminal as unknown as ScrollingCore)._core._viewport
  const { _sync: move, scrollLines, scrollToLine } = viewport
  let isDue = false
  function catchUp(): void {
    if (isDue) move.call(viewport)
    isDue = false
  }
  viewport._sync = row => {
    if (row !== undefined) move.call(viewport, row)
    else if (!isDue) {
      isDue = true
      queueMicrotask(catchUp)
    }
  }
  // They go by where the bar stands.
  viewport.scrollLines = count => {
    catchUp()
    scrollLines.call(viewport, count)
  }
  viewport.scrollToLine = (line, isInstant) => {
    catchUp()
    scrollToLine.call(viewport, line, isInstant)
  }
  terminal.loadAddon({ activate: () => {}, dispose: () => (isDue = false) })
}
