import type { PaneContext } from '@shared/ai/prompt-records.ts'
import { useContextProviders } from '@/store/workspace/context-providers.ts'
import { useContextRouting } from '@/store/workspace/context-routing.ts'
import { AI_PANE_COMMANDS, aiPaneHandles } from '../ai-pane-handles.ts'
import type { ShortcutHandlerGroup } from './types.ts'

/** What the thread in the active pane can do, and what is selected in any pane. */
export const aiHandlers: ShortcutHandlerGroup = (_store, target) => {
  const withSelection = (act: (context: PaneContext) => unknown) => () =>
    target.withActivePane(paneId => {
      const context = useContextProviders().getActive(paneId)?.capture()
      if (context) act(context)
      return !!context
    })
  return {
    ...Object.fromEntries(
      AI_PANE_COMMANDS.map(command => [
        command,
        () => target.withActivePane(paneId => aiPaneHandles.get(paneId)?.[command]() ?? false),
      ]),
    ),
    sendSelectionToAiPrompt: withSelection(context => useContextRouting().routeContext(context)),
    openSelectionSinkPicker: withSelection(context => useContextRouting().openSinkPicker(context)),
  }
}
