import { isExpected, isKeyboardExpected } from '@/commands/held-keys/waiting-words.ts'
import { isTransientTabId } from '@/model/workspace/tabs/tab-lookup.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** The pane that has the keyboard is the one in use, however it came there, unless another one is about to get it. */
export function followKeyboard(tabId: string, paneId: string, { target }: Event): void {
  const { activePaneId, focusPane, state } = useVelmora()
  const over = state.focusedTransientTabId
  const isInUse = isTransientTabId(tabId) ? over === tabId : !over && activePaneId.value === paneId
  const isPassing = isKeyboardExpected() && !isExpected(target as Element)
  if (!isInUse && !isPassing) focusPane(tabId, paneId, { keepKeyboard: true })
}
