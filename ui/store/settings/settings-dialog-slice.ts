import type { AppState } from '@/model/app/app-state.ts'
import type { SettingsSlice } from './settings-slice.ts'

export interface SettingsDialogSlice {
  openSettings: (tab?: string | null) => void
  closeSettings: () => Promise<void>
}

export function createSettingsDialogSlice(state: AppState, settings: SettingsSlice): SettingsDialogSlice {
  return {
    openSettings(tab = null) {
      settings.syncSettingsDraftFromSaved()
      state.settingsActiveTab = tab
      state.settingsOpen = true
    },
    async closeSettings() {
      Object.assign(state, { settingsOpen: false, settingsActiveTab: null, settingsPendingField: null })
      await settings.flushSettingsAutosave()
      // It may have been opened again meanwhile.
      if (!state.settingsOpen) settings.syncSettingsDraftFromSaved()
    },
  }
}
