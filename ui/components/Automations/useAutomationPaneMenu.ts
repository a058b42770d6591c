import type { Automation } from '@shared/automations/records.ts'
import type { DropdownMenuItem } from '@nuxt/ui'
import { computed, type ComputedRef } from 'vue'
import { useMenuItems } from '@/components/Common/Keyboard/useMenuItems.ts'
import {
  buildAutomationMenuItems,
  selectedOrSoleManualTrigger,
  toAutomationMenuSummary,
} from '@/model/automations/automation-menu.ts'
import { state } from '@/store/app/state.ts'
import { canUseAppAiAssistant } from '@/store/assistant/assistant-access.ts'
import { useAutomationActions } from './useAutomationActions.ts'
import type { AutomationGraphEditor } from './useAutomationGraphEditor.ts'

export function useAutomationPaneMenu(options: {
  automation: () => Automation | null
  editor: AutomationGraphEditor
  fireTrigger: (nodeId: string) => unknown
  askAssistant: () => void
  openDebugRuns: () => unknown
  openDetails: () => unknown
}): ComputedRef<DropdownMenuItem[]> {
  const { automation, editor } = options
  const { runAction } = useAutomationActions()
  const toMenuItems = useMenuItems()

  function listEditing() {
    const isReadOnly = editor.readOnly()
    const hasSelection = editor.selectedNodeId.value !== null || editor.selectedEdgeId.value !== null
    return toMenuItems<() => unknown>(
      [
        [
          {
            label: 'Undo',
            icon: 'i-lucide-undo-2',
            command: 'undoAutomationGraph',
            disabled: !editor.canUndo.value,
            action: editor.performUndo,
          },
          {
            label: 'Redo',
            icon: 'i-lucide-redo-2',
            command: 'redoAutomationGraph',
            disabled: !editor.canRedo.value,
            action: editor.performRedo,
          },
          {
            label: 'Delete selected',
            icon: 'i-lucide-trash-2',
            command: 'deleteAutomationNode',
            disabled: isReadOnly || !hasSelection,
            action: editor.deleteSelected,
          },
          {
            label: 'Tidy graph',
            icon: 'i-lucide-layout-grid',
            command: 'tidyAutomationGraph',
            disabled: isReadOnly || !editor.draftGraph.value.nodes.length,
            action: () => editor.tidyGraph(),
          },
          ...(canUseAppAiAssistant(state.settings)
            ? [
                {
                  label: 'Ask Orvo',
                  icon: 'i-lucide-sparkles',
                  command: 'modifyAutomationGraphWithAi',
                  disabled: isReadOnly,
                  action: options.askAssistant,
                },
              ]
            : []),
        ],
      ],
      act => act(),
    )
  }
  function listOwn(shown: Automation) {
    const { draftGraph, selectedNodeId } = editor
    const entries = buildAutomationMenuItems(toAutomationMenuSummary(shown), {
      omit: [
        ...(['open', 'openInActiveTab', 'setEnabled'] as const),
        ...(editor.readOnly() ? (['rename', 'duplicate', 'delete'] as const) : []),
      ],
      labels: { rename: 'Edit automation details…', duplicate: 'Duplicate automation' },
      commands: {
        runTrigger: 'fireSelectedAutomationTrigger',
        debugRuns: 'openAutomationDebugRuns',
        rename: 'renameAutomation',
      },
      shortcutTriggerNodeId: shown.enabled
        ? selectedOrSoleManualTrigger(draftGraph.value, selectedNodeId.value)
        : null,
    })
    return toMenuItems(entries, action => {
      if (action.type === 'debugRuns') return options.openDebugRuns()
      if (action.type === 'rename') return options.openDetails()
      if (action.type === 'runTrigger') return options.fireTrigger(action.triggerNodeId)
      return runAction(action)
    })
  }
  return computed(() => {
    const shown = automation()
    if (!shown) return []
    return [...listEditing(), ...listOwn(shown)].flatMap((group, at) =>
      at ? [{ type: 'separator' as const }, ...group] : group,
    )
  })
}
