import type { DropdownMenuItem } from '@nuxt/ui'
import { goToMenuRow } from '@/commands/shortcuts/menu-row.ts'
import { useShortcutKbds } from '@/commands/shortcuts/shortcut-labels.ts'
import type { MenuEntry, MenuGroups } from '@/model/app/menu-entry.ts'
import { attempt } from '@/store/app/attempt.ts'
import { hasRemoteControlPermission } from '@/store/mobile/remote-permissions.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export function useMenuItems(): <Action>(
  groups: MenuGroups<Action>,
  run: (action: Action) => unknown,
) => DropdownMenuItem[][] {
  const { state } = useVelmora()
  const kbds = useShortcutKbds()

  return function toMenuItems<Action>(groups: MenuGroups<Action>, run: (action: Action) => unknown) {
    function choose(action: Action, command: string | undefined): void {
      if (command === 'renameExplorerRow') goToMenuRow()
      void attempt(state, () => run(action))
    }
    function toItem(entry: MenuEntry<Action>): DropdownMenuItem {
      const { action, children, color, command, description, disabled, icon, label, loading, opensPane } =
        entry
      return {
        label,
        description,
        icon,
        color,
        loading,
        disabled: disabled || loading,
        class: opensPane ? 'pane-open-target' : undefined,
        command,
        kbds: command ? kbds(command) : undefined,
        children: children && toMenuItems(children, run),
        onSelect: action === undefined ? undefined : () => choose(action, command),
      }
    }
    const isOffered = ({ needs }: MenuEntry<Action>) =>
      !needs || hasRemoteControlPermission(state.settings, needs)
    return groups.map(group => group.filter(isOffered).map(toItem)).filter(({ length }) => length > 0)
  }
}
