import { isTransientTabId } from '@/model/workspace/tabs/tab-lookup.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** Activates the pane that has the focus, unless it is active already. */
export function followKeyboard(tabId: string, paneId: string): void {
  const { activePaneId, focusPane, state } = useVelmora()
  const over = state.focusedTransientTabId
  const isInUse = isTransientTabId(tabId) ? over === tabId : !over && activePaneId.value === paneId
  if (!isInUse) focusPane(tabId, paneId, { keepKeyboard: true })
}
