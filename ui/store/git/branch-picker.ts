import { markRaw } from 'vue'
import { defaultBranchPicker, type GitDialogState, type GitStartPoint } from '@/model/git/state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import type { GitStoreContext } from './git-store-context.ts'

type Picker = GitDialogState['branchPicker']

/** The list from which a branch is chosen, for whatever is to be done with it. */
export interface GitBranchPicker {
  openGitBranchPicker: (
    projectId: string,
    options?: {
      mode?: Picker['mode']
      startPoint?: GitStartPoint | null
      term?: string
      /** Where it was asked for, if not in the project's own folder, which it is always about. */
      worktreePath?: string | null
    },
  ) => Promise<void>
  closeGitBranchPicker: () => void
  /** What is open shows at once what changed. */
  refreshGitBranchPicker: (projectId: string) => Promise<void>
}

export function createGitBranchPicker({ state, captureScope, fail }: GitStoreContext): GitBranchPicker {
  const { git } = state

  let lastRead = 0
  /** Reads the lists anew and leaves all else as it is. */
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
      git.tags[projectId] = tags
      if (git.branchPicker.projectId !== projectId) return
      git.branchPicker.branches = markRaw(branches)
      git.branchPicker.tags = markRaw(tags)
    } catch (error) {
      fail(error)
    } finally {
      // The list may have been opened for another project since.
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
