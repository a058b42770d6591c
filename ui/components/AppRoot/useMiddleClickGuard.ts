import { useEventListener } from '@vueuse/core'
import { isEditableElement } from '@/commands/shortcuts/scope-resolution.ts'

/** It holds its field under the pointer for this. */
const TERMINAL = '.xterm'

/**
 * On some systems the middle button pastes what was marked last, and into the field that has the keyboard, wherever one
 * presses. Who closes a tab with it means no text: only a press into a field does.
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
