/*
 * Builds the menu that sends, copies or makes a task from text selected in a pane. A caller
 * captures the selection as a context first and then passes it to itemsFor, whose entries act on
 * that context even if the selection has changed by the time one is chosen. Routing supplies the
 * possible targets, and run carries out the chosen action.
 */
import type { PaneContext } from '@shared/ai/prompt-records.ts'
import type { DropdownMenuItem } from '@nuxt/ui'
import { useMenuItems } from '@/components/Common/Keyboard/useMenuItems.ts'
import {
  buildRouteSelectionMenu,
  type RouteSelectionAction,
} from '@/model/workspace/panes/route-selection-menu.ts'
import { copyText } from '@/platform/clipboard.ts'
import { openTaskDraftFromContext, resolveTaskProjectForContext } from '@/store/tasks/task-from-selection.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useContextProviders } from '@/store/workspace/routing/context-providers.ts'
import { useContextRouting } from '@/store/workspace/routing/context-routing.ts'

export interface RouteSelectionMenu {
  itemsFor: (context: PaneContext) => DropdownMenuItem[][]
  /** Reads the selection of a pane, before a right click can clear it. */
  capture: (paneId: string) => PaneContext | null
}

export function useRouteSelectionMenu(
  beforeRun: (action: RouteSelectionAction) => unknown = () => {},
): RouteSelectionMenu {
  const store = useVelmora()
  const routing = useContextRouting()
  const providers = useContextProviders()
  const toItems = useMenuItems()

  async function run(context: PaneContext, action: RouteSelectionAction): Promise<unknown> {
    // Awaited before the action, so a rejected beforeRun prevents it.
    await beforeRun(action)
    switch (action.type) {
      case 'route':
        return routing.routeToSink(context, action.paneId, { threadId: action.threadId })
      case 'routeNew':
        return routing.openNewAiThreadFor(context)
      case 'createTask':
        return openTaskDraftFromContext(store, context)
      case 'copy':
        // The heading is the detail, or the label if detail is null or undefined, followed by a
        // blank line and the text.
        return copyText([context.detail ?? context.label, context.text].join('\n\n'))
    }
  }
  return {
    itemsFor(context) {
      const candidates = routing.resolveChoices(context)
      const groups = buildRouteSelectionMenu({
        candidates,
        defaultPaneId: routing.resolveDefaultSink(context)?.paneId ?? null,
        canCreateTask: resolveTaskProjectForContext(store, context.origin) !== null,
      })
      const items = toItems(groups, action => run(context, action))
      // The items below are only names of targets, so they need a heading.
      if (candidates.length) items[0]!.unshift({ label: 'Send to', type: 'label' })
      return items
    },
    // Gives null if the pane has no provider or its selection is empty, so capture isn't called
    // without something to read.
    capture: paneId => (providers.get(paneId)?.selection.value ? providers.get(paneId)!.capture() : null),
  }
}
