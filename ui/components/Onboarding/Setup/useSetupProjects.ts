import { pluralizeCount } from '@shared/count-text.ts'
import { useEventListener } from '@vueuse/core'
import { computed, type ComputedRef, onScopeDispose, watch } from 'vue'
import { getActivePlatformAdapter } from '@/platform/backend-bridge.ts'
import { useOnboardingWizard } from '@/store/onboarding/onboarding-wizard.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { type ProjectCandidates, useProjectCandidates } from '../useProjectCandidates.ts'

export interface SetupProjects {
  source: ProjectCandidates
  primaryLabel: ComputedRef<string>
  addAndContinue: () => Promise<void>
  pickFolder: () => Promise<void>
}

/** State of the setup's first step. While it is shown, commands that add a project use it instead of the dialog. */
export function useSetupProjects(): SetupProjects {
  const store = useVelmora()
  const { state } = store
  const { flow, next } = useOnboardingWizard()
  const source = useProjectCandidates()
  let isGone = false

  const { addProject } = state
  Object.assign(addProject, { host: 'setup', open: true, step: 'choose', folderError: null })
  addProject.visit++
  watch(
    () => flow.subView,
    view => addProject.host === 'setup' && store.showAddProjectStep(view === 'clone' ? view : 'choose'),
    { flush: 'sync' },
  )
  onScopeDispose(() => {
    isGone = true
    if (addProject.host !== 'setup') return
    store.closeAddProject()
    addProject.host = 'dialog'
  })

  async function pathsOf({ items }: DataTransfer): Promise<string[]> {
    const folders = [...items].flatMap(item => {
      const file = item.webkitGetAsEntry()?.isDirectory ? item.getAsFile() : null
      return file ? [file] : []
    })
    const paths = await Promise.all(
      folders.map(file => getActivePlatformAdapter().files.getPathForFile(file)),
    )
    return paths.filter(path => path !== null)
  }
  useEventListener(document, 'dragover', event => {
    if (event.dataTransfer?.types.includes('Files')) event.preventDefault()
  })
  useEventListener(document, 'drop', async event => {
    if (!event.dataTransfer?.types.includes('Files')) return
    event.preventDefault()
    const paths = await pathsOf(event.dataTransfer)
    if (paths.length) await source.addPaths(paths)
  })

  return {
    source,
    primaryLabel: computed(() => {
      const { length } = source.selected.value
      if (length) return `Add ${pluralizeCount(length, 'project')}`
      return state.data.projects.length ? 'Continue' : 'Continue without projects'
    }),
    async addAndContinue() {
      const isDone = await source.addSelected()
      if (isGone) return
      if (isDone) next()
      // The list of projects shows why one couldn't be added.
      else flow.subView = null
    },
    async pickFolder() {
      if (addProject.folderPicking) return
      addProject.folderPicking = true
      const result = await store.addProjectFromDialog()
      addProject.folderPicking = false
      addProject.folderError = result.kind === 'failed' ? result.message : null
    },
  }
}
