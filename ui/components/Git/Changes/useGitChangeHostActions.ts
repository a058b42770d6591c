import { pluralizeCount } from '@shared/count-text.ts'
import type { GitWorktreeChange } from '@shared/contract/git.ts'
import { computed, ref } from 'vue'
import { askConfirmation } from '@/store/app/confirmation.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import type { HunkChange } from '../Diff/useDiffHunkOffer.ts'

export interface GitChangeHost {
  projectId: string
  /** That of a linked worktree; null for the project's own working tree. */
  worktreePath: string | null
  /** Where conflicts are settled. */
  cwd: string
}

/** What the list of changes asks for, done one at a time; what destroys work asks first. */
export function useGitChangeHostActions(options: {
  host: () => GitChangeHost | null
  isBusy: () => boolean
  hasConflicts: () => boolean
  /** Null while that isn't known. */
  unstaged: () => readonly GitWorktreeChange[] | null
}) {
  const store = useVelmora()
  const running = ref(0)

  async function run(change: (host: GitChangeHost) => Promise<void>): Promise<void> {
    const host = options.host()
    if (!host || options.isBusy() || running.value) return
    running.value++
    try {
      await change(host)
    } finally {
      running.value--
    }
  }
  /** Of a new file nothing is left. */
  function tellDeleted(isMeant: (path: string) => boolean): string {
    const isNew = ({ path, unstagedKind }: GitWorktreeChange) => unstagedKind === 'untracked' && isMeant(path)
    const { length } = options.unstaged()?.filter(isNew) ?? []
    return length ? ` ${pluralizeCount(length, 'new file')} will be deleted from the disk.` : ''
  }
  const ask = async (title: string, description: string, confirmLabel: string) =>
    (await askConfirmation({ title, description, confirmLabel, confirmColor: 'error' })) === true

  return {
    isActing: computed(() => running.value > 0),
    actions: {
      toggleHunk: (change: HunkChange) =>
        run(({ projectId, worktreePath }) => store.toggleGitHunkStaged(projectId, worktreePath, change)),
      stagePath: (path: string) =>
        run(({ projectId, worktreePath }) =>
          worktreePath
            ? store.stageGitPathByCwd(projectId, worktreePath, path)
            : store.stageGitPath(projectId, path),
        ),
      unstagePath: (path: string) =>
        run(({ projectId, worktreePath }) =>
          worktreePath
            ? store.unstageGitPathByCwd(projectId, worktreePath, path)
            : store.unstageGitPath(projectId, path),
        ),
      async stageAll() {
        if (options.hasConflicts()) return
        await run(({ projectId, worktreePath }) =>
          worktreePath
            ? store.stageAllGitChangesByCwd(projectId, worktreePath)
            : store.stageAllGitChanges(projectId),
        )
      },
      async unstageAll() {
        if (options.hasConflicts()) return
        await run(({ projectId, worktreePath }) =>
          worktreePath
            ? store.unstageAllGitChangesByCwd(projectId, worktreePath)
            : store.unstageAllGitChanges(projectId),
        )
      },
      async revertPath(path: string) {
        const deleted = tellDeleted(other => other === path || other.startsWith(`${path}/`))
        const loss = `This will discard all unstaged changes in "${path}".${deleted} This action cannot be undone.`
        if (!(await ask('Discard changes?', loss, 'Discard'))) return
        await run(({ projectId, worktreePath }) =>
          worktreePath
            ? store.revertGitPathByCwd(projectId, worktreePath, path)
            : store.revertGitPath(projectId, path),
        )
      },
      async revertAll() {
        const count = options.unstaged()?.length ?? 'listed'
        const loss = `This will discard all ${count} unstaged changes shown in this pane.${tellDeleted(() => true)} This action cannot be undone.`
        if (!(await ask('Discard all changes?', loss, 'Discard all'))) return
        await run(({ projectId, worktreePath }) =>
          worktreePath
            ? store.revertAllGitChangesByCwd(projectId, worktreePath)
            : store.revertAllGitChanges(projectId),
        )
      },
      async resolveConflict(path: string) {
        const host = options.host()
        if (host && !options.isBusy()) await store.openGitConflictEditor(host.projectId, host.cwd, path)
      },
    },
  }
}
