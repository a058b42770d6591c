/*
 * Decides what happens when a row of the activity panel is opened, stopped or asked for its menu.
 * An activity item can stand for a thread, a script, a terminal or an automation, so its menu is
 * borrowed from the panel where that thing normally lives. Actions that open something are
 * redirected to the running item itself, and the rest go to the usual handlers. Entries for the
 * item's task and for stopping it are then inserted into the borrowed menu.
 */
import type { DropdownMenuItem } from '@nuxt/ui'
import { LOCAL_ENV_ID } from '@shared/project-envs.ts'
import { isTerminalBinding } from '@shared/workspace/pane-bindings.ts'
import { useAiThreadMenuItems } from '@/components/AiPane/Threads/useAiThreadMenuItems.ts'
import { useAutomationActions } from '@/components/Automations/useAutomationActions.ts'
import { useMenuItems } from '@/components/Common/Keyboard/useMenuItems.ts'
import { resolveAiThreadEntry } from '@/model/ai/threads/thread-entries.ts'
import type { MenuEntry } from '@/model/app/menu-entry.ts'
import { buildAutomationMenuItems, toAutomationMenuSummary } from '@/model/automations/automation-menu.ts'
import {
  type ActivityItemNode,
  type ActivityTreeNode,
  interruptsWork,
} from '@/model/explorer/activity-tree.ts'
import { scriptTreeMenu } from '@/model/explorer/script-tree-actions.ts'
import { scriptNode, type ExplorerItem, terminalNode } from '@/model/explorer/scripts-tree.ts'
import { askConfirmation } from '@/store/app/confirmation.ts'
import { canManageScripts } from '@/store/mobile/remote-permissions.ts'
import { canReadTasks } from '@/store/tasks/task-access.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useScriptTreeActions } from './Scripts/useScriptTreeActions.ts'
import { attempt } from '@/store/app/attempt.ts'

export interface ActivityRowActions {
  activate: (node: ActivityTreeNode) => void
  /** Stops the item, after a confirmation if work would be lost. */
  stop: (node: ActivityItemNode) => Promise<void>
  menuOf: (node: ActivityItemNode) => DropdownMenuItem[][]
}

export function useActivityRowActions(): ActivityRowActions {
  const store = useVelmora()
  const { state } = store
  const toMenuItems = useMenuItems()
  const runInTree = useScriptTreeActions()
  const { runAction: runAutomationAction } = useAutomationActions()

  // A thread goes before a binding. If the thread can't be resolved, the binding is used instead,
  // and an item with neither does nothing.
  async function open({ binding, threadId }: ActivityItemNode['item']): Promise<void> {
    const thread = threadId ? resolveAiThreadEntry(state, threadId) : null
    if (thread) await store.openAiThreadFromHistory(thread)
    else if (binding)
      await store.openPane({ binding, placement: { mode: 'dedicated' }, reuse: { anyOpenPane: true } })
  }
  /**
   * Opens another pane for a running script or terminal. Names the project's own folder, too, because the pane would open in the
   * active tab's worktree otherwise.
   */
  const openAgain = ({ binding }: ActivityItemNode['item'], mode: 'newTab' | 'activeTab') =>
    binding &&
    isTerminalBinding(binding) &&
    store.openPane({ binding: { envId: LOCAL_ENV_ID, ...binding }, placement: { mode } })
  // The thread is resolved again at the click, and nothing opens if it is gone by then.
  const threadMenu = useAiThreadMenuItems(({ threadId }) => {
    const thread = resolveAiThreadEntry(state, threadId)
    return thread && store.openAiThreadFromHistory(thread)
  })
  async function stop(node: ActivityItemNode): Promise<void> {
    // Called before the question is asked, with the item as it is at the click. The returned
    // function does the stopping, and it runs only after the person has agreed.
    const stopSeen = store.prepareActivityStop(node.item)
    const agreed =
      !interruptsWork(node) ||
      (await askConfirmation({ title: `Stop ${node.label}`, confirmLabel: 'Stop', confirmColor: 'error' }))
    // Only an exact `true` goes on. Items whose work wouldn't be interrupted give `true` without a
    // question.
    if (agreed === true) await stopSeen()
  }

  // Finds the row that the scripts panel would have for this item, so that its menu can be reused.
  // Gives null for other kinds of bindings and for a script that the store doesn't know.
  function findTwin({ binding }: ActivityItemNode['item']): ExplorerItem | null {
    const { explorer } = state
    if (binding?.kind === 'shell') return terminalNode(binding, explorer)
    const script = binding?.kind === 'script' ? store.getScriptById(binding.scriptId) : null
    return script && scriptNode(script, script.projectId, explorer.pinnedScriptIds)
  }
  // The first match decides: a row of the scripts panel, then a thread, then an automation. What
  // remains gets a plain “Open” if it has a binding, and otherwise an empty menu.
  function homeMenuOf({ item, label }: ActivityItemNode): DropdownMenuItem[][] {
    const { automationId, binding, threadId } = item
    const twin = findTwin(item)
    if (twin)
      return toMenuItems(
        scriptTreeMenu(twin, { canManageScripts: canManageScripts(state.settings) }),
        action => {
          // The opening actions use the binding of the running item, which may be in another
          // worktree than the active pane. Running them through the tree would lose that
          // environment. Actions such as pinning don't depend on it and go through.
          switch (action.type) {
            case 'openScript':
            case 'openShell':
              return open(item)
            case 'openScriptInNewTab':
            case 'openShellInNewTab':
              return openAgain(item, 'newTab')
            case 'addScriptToDashboard':
              return openAgain(item, 'activeTab')
            default:
              return runInTree(action)
          }
        },
      )
    if (threadId) {
      const thread = resolveAiThreadEntry(state, threadId)
      // An unresolved thread still gets a menu, with the row's own label as title and null for
      // `pinned`.
      const { pinned = null } = thread ?? {}
      return threadMenu.items({ threadId, title: thread?.label ?? label, pinned, surface: 'explorer' })
    }
    const automation = state.data.automations.find(({ id }) => id === automationId)
    if (automation)
      return toMenuItems(
        buildAutomationMenuItems(toAutomationMenuSummary(automation), { omit: ['rename'] }),
        action => (action.type === 'open' ? open(item) : runAutomationAction(action)),
      )
    // The entry's action is the item itself, which `open` then receives.
    const opening = { label: 'Open', icon: 'i-lucide-external-link', opensPane: true, action: item }
    return binding ? toMenuItems([[opening]], open) : []
  }
  function menuOf(node: ActivityItemNode): DropdownMenuItem[][] {
    const { stop: canStop, task } = node.item
    // Here the actions are plain functions, so they can be run by calling them.
    const own: MenuEntry<() => unknown>[][] = []
    if (task && canReadTasks(state.settings))
      own.push([
        {
          label: `Open task #${task.number}`,
          icon: 'i-lucide-square-kanban',
          opensPane: true,
          action: () => store.openTaskPane(task.projectId, task.taskId),
        },
      ])
    if (canStop)
      own.push([
        {
          label: interruptsWork(node) ? 'Stop…' : 'Stop',
          icon: 'i-lucide-square',
          color: 'error',
          command: 'stopExplorerRow',
          // Calls the local `stop`, so the menu asks the same question as the other ways to stop
          // the row.
          action: () => stop(node),
        },
      ])
    // Show no shortcuts, because these items come from other panels, whose shortcuts don't work here.
    const home: DropdownMenuItem[][] = homeMenuOf(node).map(group =>
      group.map(item => ({ ...item, kbds: undefined })),
    )
    // Keep destructive actions at the end.
    const end = home.findLastIndex(group => group.some(({ color }) => color !== 'error')) + 1
    // `end` is the index after the last group that has an entry in another color than error. With
    // the groups Open, Pin and Delete, where only Delete is red, `end` is 2, and the new groups go
    // between Pin and Delete. If no such group exists, `end` is 0, and they come first.
    return home.toSpliced(end, 0, ...toMenuItems(own, act => act()))
  }
  return {
    stop,
    menuOf,
    activate(node) {
      // Only items can be opened. Other nodes of the tree are ignored.
      if (node.kind !== 'item') return
      void attempt(state, open(node.item))
    },
  }
}
