import type { Bounds, PageTransport } from './runtime/index.ts'

// Runs in the page, as only the page knows the size of the screen and the position of its window.

export interface PlacementReport {
  window: Bounds
  /** The area available for windows, if the window must be moved into it. */
  screen?: Bounds
}

/** TypeScript doesn't know these fields of the browser. */
interface WholeScreen extends Screen, EventTarget {
  availLeft: number
  availTop: number
  /** Whether there are other screens, too. */
  isExtended: boolean
}

/** `screen` is updated a moment after the window has moved. */
const SETTLED_MS = 200

export function reportPlacement(transport: PageTransport): void {
  const whole = screen as WholeScreen
  let reported = ''
  const report = (area?: Bounds) => {
    reported = `${screenX} ${screenY}`
    transport.send('placement:report', {
      window: { x: screenX, y: screenY, width: outerWidth, height: outerHeight },
      screen: area,
    } satisfies PlacementReport)
  }
  const fit = () => {
    const { availLeft, availTop, availWidth, availHeight } = whole
    report({ x: availLeft, y: availTop, width: availWidth, height: availHeight })
  }
  void transport.request('placement:opened').then(() => setTimeout(fit, SETTLED_MS))
  // With several screens, this event also comes when the person moves the window to another one, and it must stay where it is put.
  whole.addEventListener('change', () => whole.isExtended || fit())
  addEventListener('pagehide', () => report())
  // Browsers have no event for moving a window, but afterwards the pointer enters the page again.
  document.addEventListener('pointerover', () => {
    if (reported && reported !== `${screenX} ${screenY}`) report()
  })
}
