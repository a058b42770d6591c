import type { AppState } from '@/model/app/app-state.ts'
import type { SettingsSlice } from './settings-slice.ts'

/** The dialogs with settings of a single project. At most one is open. */
export interface ProjectSettingsPanelsSlice {
  openProjectAppearance: (projectId: string) => void
  closeProjectAppearance: () => Promise<void>
  openProjectNotifications: (projectId: string) => void
  closeProjectNotifications: () => Promise<void>
  openProjectScriptScanning: (projectId: string) => void
  closeProjectScriptScanning: () => Promise<void>
  closeProjectPanelsOf: (projectId: string) => void
}

const PANELS = ['projectAppearance', 'projectNotifications', 'projectScriptScanning'] as const
type Panel = (typeof PANELS)[number]

export function createProjectSettingsPanelsSlice(
  state: AppState,
  settings: Pick<SettingsSlice, 'flushSettingsAutosave' | 'syncSettingsDraftFromSaved'>,
): ProjectSettingsPanelsSlice {
  function set(panel: Panel, projectId: string | null): void {
    state[`${panel}ProjectId`] = projectId
    state[`${panel}Open`] = projectId !== null
  }
  const open = (panel: Panel) => (projectId: string) => {
    if (!state.data.projects.some(({ id }) => id === projectId)) return
    if (!PANELS.some(other => state[`${other}Open`])) settings.syncSettingsDraftFromSaved()
    for (const other of PANELS) set(other, other === panel ? projectId : null)
    state.tasks.settingsProjectId = null
  }
  const close = (panel: Panel) => async () => {
    set(panel, null)
    await settings.flushSettingsAutosave()
    settings.syncSettingsDraftFromSaved()
  }
  return {
    openProjectAppearance: open('projectAppearance'),
    closeProjectAppearance: close('projectAppearance'),
    openProjectNotifications: open('projectNotifications'),
    closeProjectNotifications: close('projectNotifications'),
    openProjectScriptScanning: open('projectScriptScanning'),
    closeProjectScriptScanning: close('projectScriptScanning'),
    closeProjectPanelsOf(projectId) {
      for (const panel of PANELS) if (state[`${panel}ProjectId`] === projectId) set(panel, null)
      if (state.tasks.settingsProjectId === projectId) state.tasks.settingsProjectId = null
    },
  }
}
