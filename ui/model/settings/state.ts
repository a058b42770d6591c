import type { AppSettings } from '@shared/settings/app-settings.ts'

export interface SettingsAreaState {
  /** The settings as the backend has saved them. */
  settings: AppSettings
  /** Edited settings, as the person sees them; saved a moment later. */
  settingsDraft: AppSettings
  /** Whether `settings` were loaded from the backend that is connected now. */
  settingsHydrated: boolean
  settingsOpen: boolean
  settingsActiveTab: string | null
  settingsLastTab: string | null
  settingsLastScrollTop: number
  settingsPendingField: string | null
  /** An agent has opened the settings, so the focus stays where it was. */
  settingsOpenedByAgent: boolean
  projectNotificationsOpen: boolean
  projectNotificationsProjectId: string | null
  projectScriptScanningOpen: boolean
  projectScriptScanningProjectId: string | null
  projectAppearanceOpen: boolean
  projectAppearanceProjectId: string | null
  resolvedPrimaryColor: string
  resolvedPrimaryColorHex: string
}

export function defaultSettingsAreaState(
  createSettings: () => AppSettings,
  primaryColor: string,
  primaryColorHex: string,
): SettingsAreaState {
  return {
    settings: createSettings(),
    settingsDraft: createSettings(),
    settingsHydrated: false,
    settingsOpen: false,
    settingsActiveTab: null,
    settingsLastTab: null,
    settingsLastScrollTop: 0,
    settingsPendingField: null,
    settingsOpenedByAgent: false,
    projectNotificationsOpen: false,
    projectNotificationsProjectId: null,
    projectScriptScanningOpen: false,
    projectScriptScanningProjectId: null,
    projectAppearanceOpen: false,
    projectAppearanceProjectId: null,
    resolvedPrimaryColor: primaryColor,
    resolvedPrimaryColorHex: primaryColorHex,
  }
}
