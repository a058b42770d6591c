import type { AppState } from '@/model/app/app-state.ts'
import type { PaneOpeners } from '../workspace/panes/pane-openers.ts'
import { requestPaneReveal, runTarget } from '../workspace/panes/pane-reveal.ts'

/** Opens an automation and shows one of its runs. */
export async function openAutomationRun(
  state: AppState,
  store: Pick<PaneOpeners, 'openAutomationPaneInDedicatedTab'>,
  automationId: string,
  executionId: string,
): Promise<void> {
  const shown = await store.openAutomationPaneInDedicatedTab(automationId)
  if (shown) requestPaneReveal(state, shown.paneId, runTarget(executionId))
}
