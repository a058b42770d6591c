import type { AppState } from '@/model/app/app-state.ts'
import { resolveSettingsSectionAlias } from '@/settings/settings-section-alias.ts'
import { settingsTabOfFieldId } from '@/settings/settings-tabs.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { closeInbox } from '../inbox/triage.ts'
import type { SettingsSlice } from './settings-slice.ts'
import { setTaskSettingsFocusTarget } from './task-settings-page.ts'

export interface SettingsDialogSlice {
  /** Opens the settings anew, without the unsaved changes of settings that are open. */
  openSettings: (tab?: string | null, options?: { focus?: boolean }) => void
  /** Opens the settings at a field or tab, also while they are open. If the field doesn't exist on this device, opens only its tab, and resolves with false. */
  openSettingsAt: (field: string, options?: { projectId?: string; focus?: boolean }) => Promise<boolean>
  closeSettings: () => Promise<void>
}

export function createSettingsDialogSlice(state: AppState, settings: SettingsSlice): SettingsDialogSlice {
  function openSettings(tab: string | null = null, { focus = true } = {}): void {
    closeInbox(state)
    Object.assign(state, { diskSpaceOpen: false, usageDetailsOpen: false })
    state.inboxSettingsProjectId = null
    setTaskSettingsFocusTarget(null)
    settings.syncSettingsDraftFromSaved()
    state.settingsActiveTab = tab && resolveSettingsSectionAlias(tab)
    state.settingsOpenedByAgent = !focus
    state.settingsOpen = true
  }
  return {
    openSettings,
    async openSettingsAt(field, { focus, projectId } = {}) {
      const id = field === 'inbox' ? 'inbox.ai-input' : resolveSettingsSectionAlias(field)
      const tab = settingsTabOfFieldId(id)
      if (!state.settingsOpen) openSettings(tab, { focus })
      else if (tab) state.settingsActiveTab = tab
      state.settingsPendingField = null
      if (tab === 'inbox')
        state.inboxSettingsProjectId = state.data.projects.find(({ id }) => id === projectId)?.id ?? null
      // Loaded on first use. The list of all settings is only needed once the dialog opens.
      const { findSettingsSearchEntry } = await import('@/settings/search/registry.ts')
      const entry = findSettingsSearchEntry(id, state.settingsDraft)
      if (entry && state.settingsOpen) {
        state.settingsActiveTab = entry.tab
        state.settingsPendingField = entry.id
      }
      return entry !== null
    },
    async closeSettings() {
      Object.assign(state, { settingsOpen: false, settingsActiveTab: null, settingsPendingField: null })
      const dropped = settings.dropInvalidSettings()
      if (dropped.length)
        useToastQueue().add({
          title: 'Not all settings were saved',
          description: dropped.join(' '),
          color: 'warning',
          icon: 'i-lucide-triangle-alert',
        })
      await settings.flushSettingsAutosave()
      // If the dialog was opened again while the settings were being saved, its new edits must stay.
      if (!state.settingsOpen) settings.syncSettingsDraftFromSaved()
    },
  }
}
