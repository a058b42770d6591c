import type { ExplorerTreeLayout } from '@shared/explorer-trees.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { normalizeExplorerTreeLayout } from '@/model/explorer/explorer-trees.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { settingsForSubmit } from '@/settings/schema-engine.ts'
import { settingsSchema } from '@/settings/settings-schema.ts'
import { recordError } from '../app/app-log.ts'
import type { SettingsSlice } from './settings-slice.ts'

export interface SettingsDialogSlice {
  openSettings: (tab?: string | null) => void
  closeSettings: () => Promise<void>
  /** Order and visibility of the explorer's panels, which are set in the explorer itself. */
  persistExplorerPanelLayout: (layout: ExplorerTreeLayout) => Promise<void>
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
    async persistExplorerPanelLayout(layout) {
      // A save under way would bring back the old layout, and this one the old settings.
      await settings.flushSettingsAutosave()
      const explorerPanelLayout = normalizeExplorerTreeLayout(layout)
      settings.applyCommittedSettings({ ...state.settings, explorerPanelLayout })
      if (!hasBackend()) return
      try {
        const record = settingsForSubmit(settingsSchema, state.settings)
        settings.applyCommittedSettings(await invokeBackend('save_settings', { settings: record }))
      } catch (error) {
        recordError(state, 'settings', error)
      }
    },
  }
}
