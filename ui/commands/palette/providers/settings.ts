/*
 * Turns the settings on offer into palette items. The registry supplies the entries, a filter
 * drops those that aren't offered, and the ids of the resettable ones decide which items are
 * marked as changed. Choosing an item opens the settings at its entry.
 */
import { isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { isOfferedSettingsEntry, listResettableSettingsEntries } from '@/settings/search/entry.ts'
import { listSettingsSearchEntries } from '@/settings/search/registry.ts'
import { settingsTabs } from '@/settings/settings-tabs.ts'
import type { CommandPaletteItem, PaletteSource } from '../palette-item.ts'

/** Lists all settings. They are found by their name, page and options. */
export function buildSettingsItems({ kbds, store }: PaletteSource): CommandPaletteItem[] {
  const { settings } = store.state
  const entries = listSettingsSearchEntries(settings).filter(isOfferedSettingsEntry)
  const changed = new Set(
    listResettableSettingsEntries(entries, settings, isRemoteControlClient()).map(({ id }) => id),
  )
  return entries.map(
    ({ command, id, label, section, keywords = [], options = [], description, tab: value }) => {
      // A tab value without a match in `settingsTabs` still gives an item: the raw value then
      // stands in for the label, and a default icon is used.
      const tab = settingsTabs.find(one => one.value === value)
      // With the tab "Terminal" and the section "Font" this gives "Terminal › Font". Without a
      // section, it is just "Terminal", with no separator left over.
      const place = [tab?.label ?? value, section].filter(Boolean).join(' › ')
      return {
        id: `setting:${id}`,
        kind: 'setting',
        // Without "Shortcut:", the item would look like the command itself.
        label: command ? `Shortcut: ${label}` : label,
        description: place,
        suffix: changed.has(id) ? 'Changed' : undefined,
        icon: tab?.icon ?? 'i-lucide-settings',
        ...(command && { kbds: kbds(command.id) }),
        search: {
          isPage: place === label,
          isForKeys: command !== undefined,
          fields: {
            context: [place, ...keywords, ...options.map(option => option.label)].join(' '),
            group: `${tab?.label ?? value} settings`,
            detail: description,
          },
        },
        onSelect: () => store.openSettingsAt(id),
      }
    },
  )
}
