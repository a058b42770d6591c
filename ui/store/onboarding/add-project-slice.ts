import type { AppState } from '@/model/app/app-state.ts'

export interface AddProjectSlice {
  openAddProject: () => void
  closeAddProject: () => void
}

/** The dialog through which every project comes in. */
export function createAddProjectSlice(state: AppState): AddProjectSlice {
  return {
    openAddProject() {
      Object.assign(state.addProject, { host: 'dialog', open: true, step: 'choose', folderError: null })
      state.addProject.visit++
    },
    closeAddProject() {
      Object.assign(state.addProject, { open: false, step: 'choose', folderPicking: false })
    },
  }
}
