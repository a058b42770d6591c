/*
 * Builds the menu of a terminal pane as a new list on each call, in a fixed order. Two flags
 * decide whether the entries for editing and for generating a command appear; search, links and
 * clearing don't depend on them.
 */
import type { MenuEntry } from '../app/menu-entry.ts'

export type TerminalPaneAction =
  | 'editCustomScript'
  | 'editShell'
  | 'openSearch'
  | 'openLinks'
  | 'suggestCommand'
  | 'clearTerminal'

export function buildTerminalPaneMenuItems({
  editableCustomScript,
  editableShell,
}: {
  editableCustomScript: boolean
  editableShell: boolean
}): MenuEntry<TerminalPaneAction>[] {
  // Both edit entries share this icon and command and differ in label and action. With both flags
  // set, the menu holds the command twice.
  const pencil = { icon: 'i-lucide-pencil', command: 'renameCurrentPane' }
  return [
    ...(editableCustomScript
      ? [{ ...pencil, label: 'Edit custom script', action: 'editCustomScript' } as const]
      : []),
    ...(editableShell ? [{ ...pencil, label: 'Rename terminal', action: 'editShell' } as const] : []),
    { label: 'Search...', icon: 'i-lucide-search', command: 'openTerminalSearch', action: 'openSearch' },
    { label: 'Open links...', icon: 'i-lucide-link', command: 'openTerminalLinks', action: 'openLinks' },
    ...(editableShell
      ? [
          {
            label: 'Generate...',
            icon: 'i-lucide-sparkles',
            command: 'openTerminalCommandSuggestion',
            action: 'suggestCommand',
          } as const,
        ]
      : []),
    { label: 'Clear terminal', icon: 'i-lucide-eraser', command: 'clearTerminal', action: 'clearTerminal' },
  ]
}
