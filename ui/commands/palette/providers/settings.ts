import { isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { isOfferedSettingsEntry, listResettableSettingsEntries } from '@/settings/search/entry.ts'
import { listSettingsSearchEntries } from '@/settings/search/registry.ts'
import { settingsTabs } from '@/settings/settings-tabs.ts'
import type { PaletteSource } from '../palette-groups.ts'
import type { PaletteGroup, PaletteItem } from '../palette-item.ts'

/** Every setting, by its name, its place and its choices. */
export function buildSettingsGroups({ store }: PaletteSource): PaletteGroup[] {
  const { settings } = store.state
  const entries = listSettingsSearchEntries(settings).filter(isOfferedSettingsEntry)
  const changed = new Set(
    listResettableSettingsEntries(entries, settings, isRemoteControlClient()).map(({ id }) => id),
  )
  const items = entries.map((entry): PaletteItem => {
    const { id, label, section, keywords = [], options = [], description } = entry
    const tab = settingsTabs.find(({ value }) => value === entry.tab)
    const place = [tab?.label ?? entry.tab, section].filter(Boolean).join(' › ')
    return {
      id: `setting:${id}`,
      label,
      description: place,
      suffix: changed.has(id) ? 'Changed' : undefined,
      icon: tab?.icon ?? 'i-lucide-settings',
      isSetting: true,
      isKeySetting: entry.tab === 'shortcuts',
      fields: {
        context: ['Settings', place, ...keywords, ...options.map(option => option.label)].join(' '),
        path: description,
      },
      onSelect: () => store.openSettingsAt(id),
    }
  })
  return [{ id: 'settings', label: 'Settings', items }]
}
