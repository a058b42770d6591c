import type { Bounds, PageTransport } from './runtime/index.ts'

// Runs in the page, as only the page knows the size of the screen and the position of its window.

export interface PlacementReport {
  window: Bounds
  /** The area available for windows. */
  screen: Bounds
}

/** `screen` is updated a moment after the window has moved. */
const SETTLED_MS = 200

export function reportPlacement(transport: PageTransport): void {
  let reported = ''
  const report = () => {
    reported = `${screenX} ${screenY}`
    const { availLeft = 0, availTop = 0, availWidth, availHeight } = screen as Screen & Record<string, number>
    transport.send('placement:report', {
      window: { x: screenX, y: screenY, width: outerWidth, height: outerHeight },
      screen: { x: availLeft, y: availTop, width: availWidth, height: availHeight },
    } satisfies PlacementReport)
  }
  void transport.request('placement:opened').then(() => setTimeout(report, SETTLED_MS))
  addEventListener('pagehide', report)
  // Browsers have no event for moving a window, but afterwards the pointer enters the page again.
  document.addEventListener('pointerover', () => {
    if (reported && reported !== `${screenX} ${screenY}`) report()
  })
}
