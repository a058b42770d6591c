import type { AppState } from '@/model/app/app-state.ts'
import { type AddProjectSlice, createAddProjectSlice } from '../onboarding/add-project-slice.ts'
import { createSettingsSlice, type SettingsSlice } from '../settings/settings-slice.ts'
import { createProjectsSlice, type ProjectsSlice } from '../workspace/projects-slice.ts'
import { wireBackendEvents } from './backend-events.ts'
import { state } from './state.ts'
import { createStart, type StartSlice } from './store-startup.ts'
import { createUiStateSlice, type UiStateSlice } from './ui-state-slice.ts'

/** A slice adds its line here and its piece to `slices`. */
export interface Velmora extends StartSlice, UiStateSlice, SettingsSlice, ProjectsSlice, AddProjectSlice {
  state: AppState
}

export function buildStore(): Velmora {
  const ui = createUiStateSlice(state)
  const settings = createSettingsSlice(state)
  const projects = createProjectsSlice(state, ui)
  const slices = { ...ui, ...settings, ...projects, ...createAddProjectSlice(state) }
  wireBackendEvents(state, slices)
  return { state, ...slices, ...createStart(state, slices) }
}
