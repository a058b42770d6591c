import type { DropdownMenuItem } from '@nuxt/ui'
import { toErrorMessage } from '@shared/errors.ts'
import { getShellLocationKey } from '@shared/workspace/runtime-keys.ts'
import { type ActivityItemRow, type ActivityRow, interruptsWork } from '@/model/explorer/activity-tree.ts'
import type { ScriptsRow } from '@/model/explorer/scripts-tree.ts'
import { useShortcutKbds } from '@/commands/shortcuts/shortcut-labels.ts'
import { askConfirmation } from '@/store/app/confirmation.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useScriptsRowActions } from './useScriptsRowActions.ts'

export interface ActivityRowActions {
  /** Goes to the pane that shows it, or opens one. */
  activate: (row: ActivityRow) => void
  /** Asks first when that would interrupt work. */
  stop: (row: ActivityItemRow) => Promise<void>
  menuOf: (row: ActivityItemRow) => DropdownMenuItem[][]
}

/** What the rows of the activity panel do. */
export function useActivityRowActions(): ActivityRowActions {
  const store = useVelmora()
  const scripts = useScriptsRowActions()
  const kbdsOf = useShortcutKbds()

  function activate(row: ActivityRow): void {
    if (row.kind === 'group') return store.setExplorerRowExpanded(row.id, !row.expanded)
    const { binding } = row.item
    if (!binding) return
    store
      .openPane({ binding, placement: { mode: 'dedicated' }, reuse: { anyOpenPane: true } })
      .catch((error: unknown) => (store.state.error = toErrorMessage(error)))
  }
  async function stop(row: ActivityItemRow): Promise<void> {
    const agreed =
      !interruptsWork(row) ||
      (await askConfirmation({ title: `Stop ${row.label}`, confirmLabel: 'Stop', confirmColor: 'error' }))
    if (agreed === true) await store.stopActivityItem(row.item)
  }

  /** The same thing in the panel of scripts. */
  function toScriptsRow({ item: { binding }, label }: ActivityItemRow): ScriptsRow | null {
    const { explorer } = store.state
    if (binding?.kind === 'script') {
      const script = store.getScriptById(binding.scriptId)
      if (!script) return null
      const { id, projectId, command, sourceType } = script
      const pinned = explorer.pinnedScriptIds.includes(id)
      const custom = sourceType === 'custom'
      return { id, kind: 'script', depth: 1, projectId, scriptId: id, label, command, custom, pinned }
    }
    if (binding?.kind !== 'shell') return null
    const id = getShellLocationKey(binding)
    const pinned = explorer.pinnedShellIds.includes(id)
    return { id, kind: 'terminal', depth: 1, projectId: binding.projectId, binding, pinned }
  }
  function menuOf(row: ActivityItemRow): DropdownMenuItem[][] {
    const twin = toScriptsRow(row)
    const open = { label: 'Open', icon: 'i-lucide-external-link', onSelect: () => activate(row) }
    const [first = [], ...others] = twin ? scripts.menuOf(twin) : []
    const stopItem = {
      label: interruptsWork(row) ? 'Stop…' : 'Stop',
      icon: 'i-lucide-square',
      color: 'error' as const,
      kbds: kbdsOf('stopExplorerRow'),
      onSelect: () => void stop(row),
    }
    return [
      // Open comes first there too, but leads only to a tab of its own, not to any pane that shows the terminal.
      twin?.kind === 'script' ? first : row.item.binding ? [open, ...first.slice(1)] : [],
      ...others,
      row.item.stop ? [stopItem] : [],
    ].filter(group => group.length)
  }
  return { activate, stop, menuOf }
}
