/*
 * Connects the app window with the browser views. Requests to attach a guest page or to act on it
 * are checked here and use one shared registry, whose reports go back to the window through send.
 * Both handlers call requireWindow before they look at the other arguments.
 */
import type { BridgeEvents } from '@shared/bridge-channels.ts'
import type { Answer } from '../request-handlers.ts'
import type { AppWindow, Runtime } from '../runtime/index.ts'
import { runBrowserViewAction } from './actions.ts'
import { BrowserViewRegistry } from './registry.ts'

export function registerBrowserViewHandlers(
  answer: Answer,
  runtime: Runtime,
  getWindow: () => AppWindow | null,
  send: <E extends keyof BridgeEvents>(event: E, ...args: BridgeEvents[E]) => void,
): void {
  const registry = new BrowserViewRegistry(runtime, {
    state: state => send('browser-view:state', state),
    dialog: dialog => send('browser-view:dialog', dialog),
    dialogClosed: closed => send('browser-view:dialog-closed', closed),
    download: download => send('browser-view:download', download),
    shortcut: keys => send('browser-view:shortcut', keys),
    openExternal: wish => send('artifact-view:open-external', wish),
  })
  function requireWindow(from: AppWindow): void {
    // The window is looked up for each request, so the check still holds after the window has been
    // replaced. While getWindow gives null, no sender matches and requests are refused.
    if (from !== getWindow()) throw new Error('Browser panes are only available to the app window')
  }
  answer('browser-view:attach', (from, browserId, guestId, url) => {
    requireWindow(from)
    if (typeof browserId !== 'string' || !browserId || typeof guestId !== 'number')
      throw new Error('Invalid browser attach')
    return registry.attach(browserId, guestId, typeof url === 'string' ? url : '')
  })
  answer('browser-view:act', (from, browserId, action) => {
    requireWindow(from)
    // The page may send anything, whatever the types say.
    if (typeof browserId !== 'string' || typeof action !== 'object' || action === null)
      throw new Error('Invalid browser action')
    return runBrowserViewAction(registry, browserId, action)
  })
}
