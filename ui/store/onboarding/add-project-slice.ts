/*
 * Opens, advances and closes the dialog for adding a project by changing the shared app state.
 */
import type { AppState } from '@/model/app/app-state.ts'
import type { AddProjectStep } from '@/model/onboarding/state.ts'

export interface AddProjectSlice {
  openAddProject: (step?: AddProjectStep) => void
  showAddProjectStep: (step: AddProjectStep) => void
  closeAddProject: () => void
}

export function createAddProjectSlice(state: AppState): AddProjectSlice {
  return {
    openAddProject(step = 'choose') {
      Object.assign(state.addProject, { host: 'dialog', open: true, step, folderError: null })
      // Goes up with each opening, even if the dialog is already open.
      state.addProject.visit++
    },
    showAddProjectStep(step) {
      // Ignored while closed, so a late call can't change the step.
      if (state.addProject.open) state.addProject.step = step
    },
    closeAddProject() {
      Object.assign(state.addProject, { open: false, step: 'choose', folderPicking: false })
    },
  }
}
