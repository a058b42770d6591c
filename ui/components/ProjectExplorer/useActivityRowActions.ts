import type { DropdownMenuItem } from '@nuxt/ui'
import { toErrorMessage } from '@shared/errors.ts'
import { useMenuItems } from '@/components/Common/useMenuItems.ts'
import type { MenuGroups } from '@/model/app/menu-entry.ts'
import {
  type ActivityItemNode,
  type ActivityTreeNode,
  interruptsWork,
} from '@/model/explorer/activity-tree.ts'
import { type ScriptTreeAction, scriptTreeMenu } from '@/model/explorer/script-tree-actions.ts'
import { scriptNode, type ExplorerItem, terminalNode } from '@/model/explorer/scripts-tree.ts'
import { askConfirmation } from '@/store/app/confirmation.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useScriptTreeActions } from './useScriptTreeActions.ts'

export interface ActivityRowActions {
  /** Goes to the pane that shows it, or opens one. */
  activate: (node: ActivityTreeNode) => void
  /** Asks first when that would interrupt work. */
  stop: (node: ActivityItemNode) => Promise<void>
  menuOf: (node: ActivityItemNode) => DropdownMenuItem[][]
}

/** What the rows of the activity panel do. */
export function useActivityRowActions(): ActivityRowActions {
  const store = useVelmora()
  const toMenuItems = useMenuItems()

  async function open({ item: { binding } }: ActivityItemNode): Promise<void> {
    if (binding)
      await store.openPane({ binding, placement: { mode: 'dedicated' }, reuse: { anyOpenPane: true } })
  }
  async function stop(node: ActivityItemNode): Promise<void> {
    const agreed =
      !interruptsWork(node) ||
      (await askConfirmation({ title: `Stop ${node.label}`, confirmLabel: 'Stop', confirmColor: 'error' }))
    if (agreed === true) await store.stopActivityItem(node.item)
  }
  const runInTree = useScriptTreeActions()

  /** The same thing in the panel of scripts. */
  function findTwin({ item: { binding } }: ActivityItemNode): ExplorerItem | null {
    const { explorer } = store.state
    if (binding?.kind === 'shell') return terminalNode(binding, explorer)
    const script = binding?.kind === 'script' ? store.getScriptById(binding.scriptId) : null
    return script && scriptNode(script, script.projectId, explorer.pinnedScriptIds)
  }
  function menuOf(node: ActivityItemNode): DropdownMenuItem[][] {
    type Action = ScriptTreeAction | { type: 'open' | 'stop' }
    const twin = findTwin(node)
    const own: MenuGroups<Action> = [
      [{ label: 'Open', icon: 'i-lucide-external-link', opensPane: true, action: { type: 'open' } }],
    ]
    const stopping: MenuGroups<Action> = [
      [
        {
          label: interruptsWork(node) ? 'Stop…' : 'Stop',
          icon: 'i-lucide-square',
          color: 'error',
          command: 'stopExplorerRow',
          action: { type: 'stop' },
        },
      ],
    ]
    const groups: MenuGroups<Action> = [
      ...(twin ? scriptTreeMenu(twin) : node.item.binding ? own : []),
      ...(node.item.stop ? stopping : []),
    ]
    return toMenuItems(groups, action => {
      if (action.type === 'stop') return stop(node)
      // Whatever pane shows it already will do.
      const opens = ['open', 'openScript', 'openShell'].includes(action.type)
      return opens ? open(node) : runInTree(action as ScriptTreeAction)
    })
  }
  return {
    stop,
    menuOf,
    activate(node) {
      if (node.kind !== 'item') return
      open(node).catch((error: unknown) => (store.state.error = toErrorMessage(error)))
    },
  }
}
