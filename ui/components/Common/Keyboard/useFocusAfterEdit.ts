import { nextTick, watch } from 'vue'
import { usePaneScope } from '@/components/Common/Panes/pane-scope.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { isKeyboardFree } from './keyboard-return.ts'

/**
 * Returns the focus to the button that began an edit. If that was clicked, the pane gets the focus instead: on the button, the next
 * space typed would begin another edit, and the next words would replace the saved text.
 */
export function useFocusAfterEdit(
  isEditing: () => boolean,
  findButton: () => HTMLElement | null | undefined,
): void {
  const scope = usePaneScope()
  const { requestPaneFocus } = useVelmora()
  let isClicked = false
  watch(isEditing, async now => {
    if (now) isClicked = !findButton()?.matches(':focus-visible')
    if (now || scope?.active === false) return
    await nextTick()
    if (!isKeyboardFree()) return
    if (scope && isClicked) requestPaneFocus(scope.paneId)
    else findButton()?.focus()
  })
}
