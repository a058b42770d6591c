/*
 * Finds shortcuts that use the same Ctrl keys as a shell. `listShellCtrlKeyConflicts` groups the
 * commands in conflict by binding and adds what the key does in the shell; `listKeptCtrlKeys`
 * lists the bindings that stay with the application. Both skip commands that have no binding or
 * are not offered, and both give bindings in the form for the current platform where there is one.
 */
import { conflictsWithShellCtrlKeys, ownerOfShellCtrlKey } from '@/commands/shortcuts/key-events.ts'
import { getHostPlatform } from '@/platform/host-system.ts'
import { isOffered } from '@/settings/offered.ts'
import {
  getShortcutPlatform,
  normalizeShortcutBindingForPlatform,
  parseShortcutBinding,
} from '@/settings/shortcuts/binding-text.ts'
import { getShortcutCommandLabel } from '@/settings/shortcuts/command-labels.ts'
import { type ShortcutBindings, shortcutCommands } from '@/settings/shortcuts/shortcut-commands.ts'

const SHELL_MEANINGS: Readonly<Record<string, string>> = {
  A: 'Start of line',
  B: 'Back one character',
  D: 'Exit the shell',
  E: 'End of line',
  F: 'Forward one character',
  K: 'Delete to end of line',
  L: 'Clear screen',
  N: 'Next command',
  P: 'Previous command',
  R: 'Search history',
  U: 'Delete line',
  W: 'Delete word',
  Y: 'Paste deleted text',
  Z: 'Suspend the program',
}
/** PowerShell has keys of its own, and nothing on Windows suspends a program. */
const POWERSHELL_MEANINGS: typeof SHELL_MEANINGS = {
  A: 'Select the line',
  L: 'Clear screen',
  R: 'Search history',
  W: 'Delete word',
  Y: 'Redo',
  Z: 'Undo',
}
export interface ShellKeyConflict {
  binding: string
  /**
   * Null if the table for the host system has no meaning for the key, such as D on Windows.
   */
  shell: string | null
  actions: string[]
}
export function listShellCtrlKeyConflicts(bindings: ShortcutBindings): ShellKeyConflict[] {
  const platform = getShortcutPlatform()
  const meanings = getHostPlatform() === 'windows' ? POWERSHELL_MEANINGS : SHELL_MEANINGS
  const byKey = new Map<string, ShellKeyConflict>()
  for (const command of shortcutCommands) {
    const own = bindings[command.id]
    if (!own || !isOffered('command', command.id) || !conflictsWithShellCtrlKeys(command.id, own, platform))
      continue
    // Normalizing comes before grouping, so that spellings with the same normalized form share a
    // row. If it gives no result, the binding is used as it is.
    const binding = normalizeShortcutBindingForPlatform(own, platform) ?? own
    const key = parseShortcutBinding(binding)?.key ?? ''
    const conflict = byKey.get(binding) ?? { binding, shell: meanings[key] ?? null, actions: [] }
    const label = getShortcutCommandLabel(command)
    // Two commands with the same label appear once; a different label for the same binding joins
    // the row.
    if (!conflict.actions.includes(label)) conflict.actions.push(label)
    byKey.set(binding, conflict)
  }
  return [...byKey.values()].toSorted((a, b) => a.binding.localeCompare(b.binding))
}
/** Shortcuts that always reach the application, even if the shell gets the other Ctrl keys. */
export function listKeptCtrlKeys(bindings: ShortcutBindings): string[] {
  const platform = getShortcutPlatform()
  const kept = shortcutCommands.flatMap(({ id }) => {
    const own = bindings[id]
    const isKept = own && isOffered('command', id) && ownerOfShellCtrlKey(id, own, platform) === 'app'
    return isKept ? (normalizeShortcutBindingForPlatform(own, platform) ?? own) : []
  })
  // A binding shared by two kept commands is listed once.
  return [...new Set(kept)].toSorted()
}
