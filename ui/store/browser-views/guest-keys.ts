import type { GuestKeys } from '@shared/browser-views.ts'
import { onScopeDispose } from 'vue'
import { getEventShortcutKey } from '@/settings/shortcuts/event-key.ts'
import { leaveFullScreen } from '@/platform/guest-views.ts'
import { getBrowserViewApi } from './browser-views.ts'

/** Commands for the browser shortcuts. If one returns false, it did nothing, and the key is handled as in any other pane. */
interface BrowserCommands {
  reload: () => unknown
  back: () => unknown
  forward: () => unknown
  address: () => unknown
}

function commandOf(keys: GuestKeys): keyof BrowserCommands | null {
  const { altKey, ctrlKey, metaKey, shiftKey } = keys
  const name = getEventShortcutKey(keys)
  const isMain = (ctrlKey || metaKey) && !altKey
  if (name === 'F5' || (isMain && name === 'R')) return 'reload'
  if (isMain && !shiftKey && name === 'L') return 'address'
  if (altKey && !ctrlKey && !metaKey && name === 'ArrowLeft') return 'back'
  return altKey && !ctrlKey && !metaKey && name === 'ArrowRight' ? 'forward' : null
}

/**
 * Handles keys that the web page didn't use. Browser shortcuts such as reload act on the page; all other keys are dispatched on
 * its pane, so that the app's shortcuts work.
 */
export function takeGuestKeys(browserId: () => string, commands: Partial<BrowserCommands> = {}): void {
  const off = getBrowserViewApi()?.onShortcut(async ({ browserId: id, ...keys }) => {
    if (id !== browserId()) return
    await leaveFullScreen()
    const name = commandOf(keys)
    const command = name && commands[name]
    if (command && (command() !== false || keys.repeat)) return
    const pane = document.querySelector(`[data-browser-id="${CSS.escape(id)}"]`)
    pane?.dispatchEvent(new KeyboardEvent('keydown', { ...keys, bubbles: true, cancelable: true }))
  })
  if (off) onScopeDispose(off)
}
