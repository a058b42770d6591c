import type { BrowserSession } from './browser/browser-pipe.ts'

/** A page with this listener isn't closed without a dialog. The browser requires a user gesture for it, which is simulated. */
const HOLD = `addEventListener('beforeunload', event => event.preventDefault())`

/**
 * Prevents the window manager, task bar and system menus from closing a window; `onWish` is called instead. Returns a function
 * that allows closing.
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
  // A reload opens the same dialog as closing does. It is recognized here, so that it isn't refused.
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
