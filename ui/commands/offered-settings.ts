import type { SettingsSearchEntry } from '@/settings/search/entry.ts'
import type { ShortcutCommand } from '@/settings/shortcuts/shortcut-commands.ts'
import { isWaitingSetting } from '@/settings/waiting-settings.ts'
import { hasShortcutHandler } from './shortcuts/dispatcher.ts'

/** Keys of features that aren't there yet would do nothing. Those of the settings window are its own. */
export function isOfferedShortcut({ id, scope }: Pick<ShortcutCommand, 'id' | 'scope'>): boolean {
  return scope === 'settingsModal' || hasShortcutHandler(id)
}
/** Whether a search may find the setting. */
export function isOfferedSetting({ id, command }: SettingsSearchEntry): boolean {
  return !isWaitingSetting(id) && (!command || isOfferedShortcut(command))
}
