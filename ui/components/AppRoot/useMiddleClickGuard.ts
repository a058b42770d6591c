import { useEventListener } from '@vueuse/core'
import { isEditableElement } from '@/commands/shortcuts/scope-resolution.ts'

/** Clicks in terminals are allowed: xterm.js moves a text field below the pointer, into which the text is pasted. */
const TERMINAL = '.xterm'

/**
 * On some systems, a middle click pastes the selection into the focused field, wherever the click was. Only clicks on a text
 * field should do that, not closing a tab.
 */
export function useMiddleClickGuard(): void {
  useEventListener(
    window,
    'mouseup',
    event => {
      const { button, target } = event
      if (button === 1 && !isEditableElement(target) && !(target as Element).closest?.(TERMINAL))
        event.preventDefault()
    },
    { capture: true },
  )
}
