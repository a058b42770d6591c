import { onScopeDispose } from 'vue'
import { isMacPlatform } from '@/settings/shortcuts/binding-text.ts'
import { leaveFullScreen } from '@/platform/guest-views.ts'
import { getBrowserViewApi } from '@/store/browser-views/browser-views.ts'
import { keyEventMatchesBinding } from './key-events.ts'
import { isEditableElement } from './scope-resolution.ts'
import { takeKeys } from './window-keys.ts'

/** Commands for the browser shortcuts. If one returns false, it did nothing, and the key is handled as in any other pane. */
interface BrowserCommands {
  reload: () => unknown
  back: () => unknown
  forward: () => unknown
  address: () => unknown
  /** Opens the developer tools for the page. */
  tools: () => unknown
}

/**
 * Returns the keys that browsers have for a page on this system. On a Mac, Cmd with an arrow goes back only from the page: in a text
 * field, it moves the caret.
 */
const getBrowserKeys = (isInField: boolean): Record<keyof BrowserCommands, readonly string[]> => ({
  reload: ['F5', 'Shift+F5', 'Mod+F5', 'Mod+R', 'Mod+Shift+R'],
  address: ['Mod+L'],
  ...(isMacPlatform()
    ? {
        back: isInField ? ['Mod+['] : ['Mod+[', 'Mod+ArrowLeft'],
        forward: isInField ? ['Mod+]'] : ['Mod+]', 'Mod+ArrowRight'],
        tools: ['F12', 'Mod+Alt+I'],
      }
    : { back: ['Alt+ArrowLeft'], forward: ['Alt+ArrowRight'], tools: ['F12', 'Mod+Shift+I'] }),
})
function commandOf(event: KeyboardEvent): keyof BrowserCommands | null {
  const found = Object.entries(getBrowserKeys(isEditableElement(event.target))).find(([, known]) =>
    known.some(binding => keyEventMatchesBinding(event, binding)),
  )
  return (found?.[0] as keyof BrowserCommands | undefined) ?? null
}

/**
 * Lets browser shortcuts such as reload act on a web page, whether the page or its toolbar has the focus. Keys that the page didn't
 * use are dispatched on its pane, so that the app's shortcuts work there, too.
 */
export function takeGuestKeys(browserId: () => string, commands: Partial<BrowserCommands> = {}): void {
  const api = getBrowserViewApi()
  if (!api) return
  const findPane = () => document.querySelector(`[data-browser-id="${CSS.escape(browserId())}"]`)
  takeKeys(event => {
    if (!(event.target instanceof Element) || !findPane()?.contains(event.target)) return false
    const name = commandOf(event)
    const command = name && commands[name]
    if (!command || (command() === false && !event.repeat)) return false
    event.preventDefault()
    return true
  })
  const off = api.onShortcut(async ({ browserId: id, ...keys }) => {
    if (id !== browserId()) return
    await leaveFullScreen()
    findPane()?.dispatchEvent(new KeyboardEvent('keydown', { ...keys, bubbles: true, cancelable: true }))
  })
  onScopeDispose(off)
}
