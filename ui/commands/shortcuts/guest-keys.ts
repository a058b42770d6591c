import type { GuestKeys } from '@shared/browser-views.ts'
import { onScopeDispose } from 'vue'
import { isMacPlatform } from '@/settings/shortcuts/binding-text.ts'
import { leaveFullScreen } from '@/platform/guest-views.ts'
import { getBrowserViewApi } from '@/store/browser-views/browser-views.ts'
import { keyEventMatchesBinding } from './key-events.ts'

/** Commands for the browser shortcuts. If one returns false, it did nothing, and the key is handled as in any other pane. */
interface BrowserCommands {
  reload: () => unknown
  back: () => unknown
  forward: () => unknown
  address: () => unknown
  /** Opens the developer tools for the page. */
  tools: () => unknown
}

/** Returns the keys that browsers have for a page on this system. */
const getBrowserKeys = (): Record<keyof BrowserCommands, readonly string[]> => ({
  reload: ['F5', 'Shift+F5', 'Mod+F5', 'Mod+R', 'Mod+Shift+R'],
  address: ['Mod+L'],
  ...(isMacPlatform()
    ? { back: ['Mod+[', 'Mod+ArrowLeft'], forward: ['Mod+]', 'Mod+ArrowRight'], tools: ['F12', 'Mod+Alt+I'] }
    : { back: ['Alt+ArrowLeft'], forward: ['Alt+ArrowRight'], tools: ['F12', 'Mod+Shift+I'] }),
})
function commandOf(keys: GuestKeys): keyof BrowserCommands | null {
  const found = Object.entries(getBrowserKeys()).find(([, known]) =>
    known.some(binding => keyEventMatchesBinding(keys, binding)),
  )
  return (found?.[0] as keyof BrowserCommands | undefined) ?? null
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
