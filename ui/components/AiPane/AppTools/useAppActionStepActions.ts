import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { readonly, type Ref } from 'vue'
import { useAttempt } from '@/components/Common/useAttempt.ts'
import { recognizeAppTool } from '@/model/ai/tools/tool-classification.ts'
import type { ToolAction } from '@/model/ai/tools/tool-refs.ts'
import { toolCallArguments } from '@/model/ai/tool-values.ts'
import type { ToolPart } from '@/model/ai/ui-message.ts'
import { isExplorerTreeId } from '@/model/explorer/explorer-trees.ts'
import type { SettingsChange } from '@/settings/settings-history.ts'
import { buildSettingsUndoPatch } from '@/settings/settings-snapshots.ts'
import { useExplorerPaneLayout } from '@/store/explorer/explorer-pane-layout.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export interface AppActionStepActions {
  error: Readonly<Ref<string>>
  pending: Readonly<Ref<boolean>>
  available: (action: ToolAction) => boolean
  run: (action: ToolAction) => Promise<boolean>
  /** Whether the person can stop the script in a pane that the assistant couldn't close because of it. */
  canStop: (part: ToolPart) => boolean
  stop: (part: ToolPart) => Promise<void>
}

export function useAppActionStepActions(): AppActionStepActions {
  const store = useVelmora()
  const { state } = store
  const { attempt, error, pending } = useAttempt()
  function findChange({ target }: ToolAction): SettingsChange | undefined {
    if (target.kind !== 'settings') return undefined
    const { changeAt, changeId } = target
    return store.settingsLog.value.find(({ at, id }) => String(id) === changeId && at === changeAt)
  }
  const undoPatch = (change: SettingsChange) => buildSettingsUndoPatch(change, state.settings).patch

  async function undo(action: ToolAction): Promise<void> {
    const change = findChange(action)
    if (!change) return
    Object.assign(state.settingsDraft, undoPatch(change))
    await store.flushSettingsAutosave({ source: 'undo' })
  }
  async function show({ target }: ToolAction): Promise<void> {
    switch (target.kind) {
      case 'pane':
        store.activateTab(target.tabId)
        return store.focusPane(target.tabId, target.paneId)
      case 'workspace':
        return store.activateTab(target.tabId)
      case 'settings':
        return store.openSettings(target.tab)
      case 'explorer':
        if (!isExplorerTreeId(target.panel)) return
        if (target.projectId) store.setActiveSpace(target.projectId)
        store.setSidebarView('explorer')
        useExplorerPaneLayout().revealFloatingExplorer()
        return store.setExplorerActivePanel(target.panel)
      case 'automation':
        await store.openAutomationPaneInDedicatedTab(target.automationId)
        return
      case 'task': {
        const { number, projectId } = target
        const tasks = Object.values(state.tasks.byProject[projectId]?.byId ?? {})
        const task = tasks.find(known => known.number === number)
        if (!task) throw new Error(`Task #${number} is not known any more.`)
        await store.openTaskPane(projectId, task.id)
      }
    }
  }
  function paneToStop(part: ToolPart): string | null {
    if (part.state !== 'output-error') return null
    if (recognizeAppTool(part.toolName, part.input)?.name !== 'close_pane') return null
    const { pane_id: paneId } = toolCallArguments(part.input)
    const binding = typeof paneId === 'string' ? store.getPaneBinding(paneId) : null
    const key = binding && getBindingRuntimeKey(binding, paneId as string)
    return key && store.getScriptDisplayStatus(key) === 'running' ? (paneId as string) : null
  }
  return {
    error: readonly(error),
    pending: readonly(pending),
    available(action) {
      if (action.kind !== 'undo') return true
      const change = findChange(action)
      return !!change && Object.keys(undoPatch(change)).length > 0
    },
    run: action => attempt(() => (action.kind === 'undo' ? undo(action) : show(action))),
    canStop: part => paneToStop(part) !== null,
    async stop(part) {
      const paneId = paneToStop(part)
      if (paneId) await attempt(() => store.stopScript(paneId))
    },
  }
}
