import type { Bounds, PageTransport } from './runtime/index.ts'

// Runs in the page: the browser tells nobody but the page how large the screen is, and of a window that was moved.

export interface PlacementReport {
  window: Bounds
  /** The part of the screen that windows may cover. */
  screen: Bounds
}

/** The screen that the page knows follows its window after a moment. */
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
  // No event tells of a move, but whoever moves the window by its title bar comes back into the page.
  document.addEventListener('pointerover', () => {
    if (reported && reported !== `${screenX} ${screenY}`) report()
  })
}
