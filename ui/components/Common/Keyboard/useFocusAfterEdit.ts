import { nextTick, watch } from 'vue'
import { usePaneScope } from '@/components/Common/Panes/pane-scope.ts'
import { isKeyboardFree } from './keyboard-return.ts'

export function useFocusAfterEdit(
  isEditing: () => boolean,
  findButton: () => HTMLElement | null | undefined,
): void {
  const scope = usePaneScope()
  watch(isEditing, async now => {
    if (now || scope?.active === false) return
    await nextTick()
    if (isKeyboardFree()) findButton()?.focus()
  })
}
