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

interface MeasuringCore {
  _core: { _renderService: { _renderer?: { value?: { _widthCache?: { _flat?: Float32Array } } } } }
}
const USUAL_CHARACTERS = Array.from({ length: 95 }, (_, n) => String.fromCharCode(32 + n))
/** So many of one are measured together, for a part of a pixel counts. */
const REPEATED = 32
/** Widths of the usual characters by that of a W, which the widget has measured by itself: another font or zoom has another. */
const knownWidths = new Map<number, readonly number[]>()

/**
 * When it draws plain text, the widget first measures each character that it shows. Behind a shadow root the page's style
 * rules needn't be asked again every time, which makes that five times as fast; the usual ones are measured all at once.
 */
export function measureApart(terminal: Terminal, place: HTMLElement): void {
  const measuring = place.querySelector('.xterm-width-cache-measure-container')
  if (!measuring) return
  const apart = document.createElement('div')
  apart.style.cssText = 'position: absolute; width: 0; height: 0; overflow: hidden; visibility: hidden'
  measuring.replaceWith(apart)
  apart.attachShadow({ mode: 'open' }).append(measuring)

  const widths = (terminal as unknown as MeasuringCore)._core._renderService._renderer?.value?._widthCache
    ?._flat
  const model = measuring.firstElementChild
  if (!widths || !model) return
  const ownWidth = widths['W'.charCodeAt(0)]!
  const known = knownWidths.get(ownWidth)
  if (known) return USUAL_CHARACTERS.forEach((character, n) => (widths[character.charCodeAt(0)] = known[n]!))
  const samples = USUAL_CHARACTERS.map(character => {
    const sample = model.cloneNode() as HTMLElement
    sample.textContent = character.repeat(REPEATED)
    // Each from a whole pixel on, else the widths are rounded differently.
    sample.style.cssText += 'position: absolute; left: 0'
    return sample
  })
  measuring.append(...samples)
  const measured = samples.map(({ offsetWidth }) => offsetWidth / REPEATED)
  for (const sample of samples) sample.remove()
  // A place that isn't shown has no widths.
  if (!measured.every(width => width > 0)) return
  knownWidths.set(ownWidth, measured)
  USUAL_CHARACTERS.forEach((character, n) => (widths[character.charCodeAt(0)] = measured[n]!))
}

/**
 * The widget writes its style sheets again with each change of size or option, mostly the same text. The browser would compare
 * the rules of the whole page anew for that.
 */
export function keepStyleSheets(place: HTMLElement): void {
  for (const sheet of place.querySelectorAll('style'))
    Object.defineProperty(sheet, 'textContent', {
      set(text: string) {
        if (text !== sheet.firstChild?.nodeValue) sheet.replaceChildren(text)
      },
    })
}

interface ScrollingCore {
  _core: {
    _viewport: {
      _sync: (row?: number) => void
      _isHandlingScroll: boolean
      scrollLines: (count: number) => void
      scrollToLine: (line: number, isInstant?: boolean) => void
    }
  }
}

/** The widget moves its scroll bar with each line that comes in, which takes longer than the line; once for all is enough. */
export function moveScrollBarOnce(terminal: Terminal): void {
  const viewport = (terminal as unknown as ScrollingCore)._core._viewport
  const { _sync, scrollLines, scrollToLine } = viewport
  let isDue = false
  /**
   * The bar follows the text. Right after a change of size it may have less room than that needs; the widget would take its
   * stop there for the person's wish, and no longer follow the output.
   */
  function move(row?: number): void {
    viewport._isHandlingScroll = true
    _sync.call(viewport, row)
    viewport._isHandlingScroll = false
  }
  function catchUp(): void {
    if (isDue) move()
    isDue = false
  }
  viewport._sync = row => {
    if (row !== undefined) move(row)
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
