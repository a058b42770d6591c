import type { Terminal } from '@xterm/xterm'

let hasGraphics: boolean | undefined

/** Whether the browser draws WebGL with a graphics card. Without one, the terminal draws faster as HTML. */
export function canDrawFast(): boolean {
  if (hasGraphics !== undefined) return hasGraphics
  const context = document
    .createElement('canvas')
    .getContext('webgl2', { failIfMajorPerformanceCaveat: true })
  // Some browsers emulate the graphics card in spite of `failIfMajorPerformanceCaveat`.
  const info = context?.getExtension('WEBGL_debug_renderer_info')
  const name = info && String(context!.getParameter(info.UNMASKED_RENDERER_WEBGL))
  context?.getExtension('WEBGL_lose_context')?.loseContext()
  return (hasGraphics = !!name && !/swiftshader|llvmpipe|software/i.test(name))
}

// Find this out while the browser is idle, so that the first terminal needn't wait. Safari, on a phone, doesn't tell when it is.
window.requestIdleCallback?.(canDrawFast)

interface MeasuringCore {
  _core: { _renderService: { _renderer?: { value?: { _widthCache?: { _flat?: Float32Array } } } } }
}
const USUAL_CHARACTERS = Array.from({ length: 95 }, (_, n) => String.fromCharCode(32 + n))
/** Number of copies of each character that are measured together, because fractions of a pixel matter. */
const REPEATED = 32
/** Widths of the usual characters for each font size and zoom. The key is the width of a W, as measured by the widget. */
const knownWidths = new Map<number, readonly number[]>()

/**
 * When the widget draws as HTML, it first measures each character. In a shadow root this is five times as fast, because the
 * page's style rules don't apply there. The usual characters are measured here, all at once.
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
    // Each sample begins at a whole pixel. Otherwise, the widths are rounded differently.
    sample.style.cssText += 'position: absolute; left: 0'
    return sample
  })
  measuring.append(...samples)
  const measured = samples.map(({ offsetWidth }) => offsetWidth / REPEATED)
  for (const sample of samples) sample.remove()
  // If the terminal isn't visible, all widths are 0.
  if (!measured.every(width => width > 0)) return
  knownWidths.set(ownWidth, measured)
  USUAL_CHARACTERS.forEach((character, n) => (widths[character.charCodeAt(0)] = measured[n]!))
}

/**
 * Ignores unchanged text for the widget's style sheets. The widget sets them again with each change of size or option, and the
 * browser would then apply the rules of the whole page again.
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

/** The widget moves its scrollbar with each new line, which takes longer than the line. Here it moves once for all of them. */
export function moveScrollBarOnce(terminal: Terminal): void {
  const viewport = (terminal as unknown as ScrollingCore)._core._viewport
  const { _sync, scrollLines, scrollToLine } = viewport
  let isDue = false
  /**
   * Moves the scrollbar to the position of the text. Right after a change of size, the scrollbar may stop short of it. The
   * widget must not take that for scrolling by the person, or it would no longer follow the output.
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
  // Scrolling depends on the scrollbar's position, so bring this up to date first.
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
