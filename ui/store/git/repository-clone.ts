import { cloneFolderName } from '@shared/clone-url.ts'
import { reasonOf, toErrorMessage } from '@shared/errors.ts'
import { watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { invokeBackend, isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { recordError } from '../app/app-log.ts'
import type { ProjectSpacesSlice } from '../explorer/project-spaces-slice.ts'
import type { ProjectsSlice } from '../workspace/projects/projects-slice.ts'
import type { AddProjectSlice } from '../onboarding/add-project-slice.ts'
import type { PendingProjects } from '../workspace/tabs/pending-projects.ts'
import type { ProjectSetupSlice } from '../workspace/projects/project-setup.ts'
import { pickFolder } from '../workspace/projects/project-folders.ts'

export interface RepositoryClone {
  /**
   * Clones a repository and adds it as a project. Closing the dialog doesn't stop that. While one is being cloned, another call
   * does nothing.
   */
  cloneGitRepository: (url: string) => Promise<void>
  pickGitCloneParentDirectory: () => Promise<string | null>
}

/** The folder for clones. A paired device can't choose one: it may only use the folder that the person has opened to it. */
export const cloneParentOf = ({ settings, settingsDraft }: AppState): string | null | undefined =>
  isRemoteControlClient()
    ? settings.remoteControlBaseDirectory
    : settingsDraft.gitCloneParentDirectory?.trim()

export function createRepositoryClone(
  state: AppState,
  store: Pick<ProjectsSlice, 'addProjectPaths'> &
    Pick<AddProjectSlice, 'closeAddProject'> &
    Pick<PendingProjects, 'createPendingProject' | 'discardPendingProject' | 'resolvePendingProject'> &
    Pick<ProjectSetupSlice, 'queueProjectSetupPrompt'> &
    Pick<ProjectSpacesSlice, 'isAtWorkInAll' | 'tellNewProjects'>,
): RepositoryClone {
  const { git } = state
  const isShown = () => state.addProject.open && state.addProject.step === 'clone'
  /** Increases each time the dialog shows the clone step. A clone that was started earlier doesn't close the dialog. */
  let visit = 0
  watch(
    isShown,
    () => {
      visit++
      git.clonePicker.cloneError = null
    },
    { flush: 'sync' },
  )

  async function pickParent(): Promise<string | null> {
    const folder = (await pickFolder(state.settingsDraft.gitCloneParentDirectory))?.trim()
    if (folder) state.settingsDraft.gitCloneParentDirectory = folder
    return folder || null
  }
  async function cloneInto(parentDir: string, url: string, isOpened: boolean): Promise<string> {
    const key = store.createPendingProject(cloneFolderName(url), url, { isOpened })
    try {
      const path = await invokeBackend('clone_git_repository', { url, parentDir })
      const { added, failed } = await store.addProjectPaths([path])
      const [projectId] = added
      if (!projectId)
        throw new Error(failed[0]?.message ?? 'Cloned repository was not registered as a project')
      git.clonePicker.cloned[url] = projectId
      store.resolvePendingProject(key, projectId)
      return projectId
    } catch (error) {
      store.discardPendingProject(key)
      throw error
    }
  }

  return {
    pickGitCloneParentDirectory: pickParent,
    async cloneGitRepository(text) {
      const url = text.trim()
      if (!url || git.clonePicker.cloning) return
      const begun = visit
      // The first-run setup covers the window. The new project then isn't opened, and its own questions are skipped.
      const isInSetup = state.addProject.host === 'setup'
      const isAwaited = () => isShown() && visit === begun
      Object.assign(git.clonePicker, { cloning: true, cloneError: null, url })
      try {
        const parentDir = cloneParentOf(state) || (await pickParent())
        if (!parentDir) return
        const isOpened = !isInSetup && !store.isAtWorkInAll()
        const projectId = await cloneInto(parentDir, url, isOpened)
        if (isInSetup) return
        if (isAwaited()) store.closeAddProject()
        // No toast about the new project if the person has opened it meanwhile.
        if (!isOpened && state.projectSpaces.active !== projectId) store.tellNewProjects([projectId])
        await store.queueProjectSetupPrompt(projectId, 'clone')
      } catch (error) {
        // The person stopped the clone, which is no error.
        if (reasonOf(error) === 'stopped') return
        if (isAwaited()) git.clonePicker.cloneError = toErrorMessage(error)
        else recordError(state, 'git', error)
      } finally {
        Object.assign(git.clonePicker, { cloning: false, url: null })
      }
    },
  }
}
