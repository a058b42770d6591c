/*
 * Opens, fills and closes the branch picker, whose state lives in `git.branchPicker`. Opening
 * resets that state, marks it open and then reads branches and tags from the backend, while
 * refreshing repeats only the read. Reads can overlap, so the stored project id decides whether a
 * reply may fill the lists, and a shared counter decides which read may end `loading`.
 */
import { markRaw } from 'vue'
import { defaultBranchPicker, type GitDialogState, type GitStartPoint } from '@/model/git/state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import type { GitStoreContext } from './git-store-context.ts'

type Picker = GitDialogState['branchPicker']

export interface GitBranchPicker {
  openGitBranchPicker: (
    projectId: string,
    options?: {
      mode?: Picker['mode']
      startPoint?: GitStartPoint | null
      term?: string
      /** The worktree in which the picker was opened. The picker always lists the branches of the project's own folder. */
      worktreePath?: string | null
    },
  ) => Promise<void>
  closeGitBranchPicker: () => void
  refreshGitBranchPicker: (projectId: string) => Promise<void>
}

export function createGitBranchPicker({ state, captureScope, fail }: GitStoreContext): GitBranchPicker {
  const { git } = state

  let lastRead = 0
  async function readLists(projectId: string): Promise<void> {
    const scope = captureScope(projectId)
    if (!scope) return
    const read = ++lastRead
    git.branchPicker.loading = true
    try {
      const [branches, tags] = await Promise.all([
        invokeBackend('list_git_branches', { cwd: scope.path }),
        invokeBackend('list_git_tags', { cwd: scope.path }),
      ])
      // This cache is keyed by project, so the tags are kept even if the picker has moved on to
      // another project meanwhile. The picker's own lists below must not be filled in that case.
      git.tags[projectId] = tags
      if (git.branchPicker.projectId !== projectId) return
      // `markRaw` keeps Vue from tracking the list's contents, so an update must replace the whole
      // array.
      git.branchPicker.branches = markRaw(branches)
      git.branchPicker.tags = markRaw(tags)
    } catch (error) {
      fail(error)
    } finally {
      // If a newer request is running, maybe for another project, that one resets `loading`.
      if (read === lastRead) git.branchPicker.loading = false
    }
  }
  async function refreshGitBranchPicker(projectId: string): Promise<void> {
    if (git.branchPicker.open && git.branchPicker.projectId === projectId) await readLists(projectId)
  }
  const closeGitBranchPicker = () => void Object.assign(git.branchPicker, defaultBranchPicker())
  return {
    refreshGitBranchPicker,
    async openGitBranchPicker(projectId, options = {}) {
      const { mode = 'checkout', startPoint = null, term = '', worktreePath = null } = options
      if (!captureScope(projectId)) return
      // The defaults come first, so that the values below win over them.
      Object.assign(git.branchPicker, defaultBranchPicker(), {
        open: true,
        projectId,
        mode,
        startPoint,
        term,
        worktreePath,
      })
      await readLists(projectId)
    },
    closeGitBranchPicker,
  }
}
