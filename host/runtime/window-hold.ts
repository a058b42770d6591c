import type { BrowserSession } from './browser/browser-pipe.ts'

/** The browser asks back before it closes such a page; the activation that comes with it is what it demands for that. */
const HOLD = `addEventListener('beforeunload', event => event.preventDefault())`

/**
 * Keeps the window manager, the task bar and the system's menus from closing a window: their wish is only told. The answer
 * lets go of the window.
 */
export function holdWindow(session: BrowserSession, targetId: string, onWish: () => void): () => void {
  let isHeld = true
  let isLeaving = false
  const hold = () => session.post('Runtime.evaluate', { expression: HOLD, userGesture: true })
  const note =
    (leaving: boolean) =>
    ({ frameId }: Record<string, unknown>) => {
      if (frameId === targetId) isLeaving = leaving
    }
  // A page that is loaded anew is asked in the same way.
  session.on('Page.frameRequestedNavigation', note(true))
  session.on('Page.frameStartedLoading', note(true))
  session.on('Page.frameStoppedLoading', note(false))
  session.on('Page.domContentEventFired', hold)
  session.on('Page.javascriptDialogOpening', ({ type }) => {
    if (type !== 'beforeunload') return
    const accept = isLeaving || !isHeld
    session.post('Page.handleJavaScriptDialog', { accept })
    if (!accept) onWish()
  })
  hold()
  return () => (isHeld = false)
}
