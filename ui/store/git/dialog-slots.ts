import { defaultDialogSlots, type GitDialogSlots } from '@/model/git/dialog-slots.ts'
import type { GitStartPoint } from '@/model/git/state.ts'
import type { GitCommits } from './commits.ts'
import type { GitStoreContext } from './git-store-context.ts'
import type { GitOperationControls } from './operation-controls.ts'
import type { GitStashesAndTags } from './stashes-and-tags.ts'

/** What the dialogs of git ask for, and what they do with the answer. Each closes only when that succeeded. */
export interface GitDialogOperations {
  openGitTagDialog: (projectId: string, commit: GitStartPoint) => void
  closeGitTagDialog: () => void
  submitGitTagDialog: (input: { name: string; message?: string | null; push?: boolean }) => Promise<boolean>
  openGitTagPalette: (projectId: string) => Promise<void>
  closeGitTagPalette: () => void
  openGitStashDialog: (projectId: string) => void
  closeGitStashDialog: () => void
  submitGitStashDialog: (input: { message?: string; includeUntracked?: boolean }) => Promise<boolean>
  openGitAmendMessageDialog: (projectId: string) => void
  closeGitAmendMessageDialog: () => void
  submitGitAmendMessageDialog: (input: { message: string }) => Promise<boolean>
  openGitResetConfirm: (projectId: string, commit: GitStartPoint & { subject: string }) => void
  closeGitResetConfirm: () => void
  submitGitResetConfirm: (options?: { stashFirst?: boolean }) => Promise<boolean>
}

export function createGitDialogSlots(
  { state, captureScope }: GitStoreContext,
  store: Pick<GitCommits, 'amendLastGitCommitMessage'> &
    Pick<GitOperationControls, 'resetGitBranch'> &
    Pick<GitStashesAndTags, 'createGitStash' | 'createGitTag' | 'pushGitTag' | 'refreshGitTags'>,
): GitDialogOperations {
  const { git } = state
  const fill = <K extends keyof GitDialogSlots>(slot: K, values: Partial<GitDialogSlots[K]> = {}): void =>
    void Object.assign(git[slot], defaultDialogSlots()[slot], values)

  async function submit<K extends 'tagDialog' | 'stashDialog' | 'amendMessageDialog' | 'resetConfirm'>(
    slot: K,
    work: (projectId: string) => Promise<boolean>,
  ): Promise<boolean> {
    const dialog = git[slot]
    if (!dialog.projectId || dialog.submitting) return false
    dialog.submitting = true
    try {
      const isOver = await work(dialog.projectId)
      if (isOver) fill(slot)
      return isOver
    } finally {
      dialog.submitting = false
    }
  }

  return {
    openGitTagDialog: (projectId, { sha, shortSha }) =>
      fill('tagDialog', { open: true, projectId, sha, shortSha }),
    closeGitTagDialog: () => fill('tagDialog'),
    async submitGitTagDialog({ name: given, message = null, push = false }) {
      const name = given.trim()
      const { sha } = git.tagDialog
      if (!name || !sha) return false
      return await submit('tagDialog', async projectId => {
        if (!(await store.createGitTag(projectId, { name, sha, message }))) return false
        // A tag that could not be pushed exists all the same.
        if (push) await store.pushGitTag(projectId, name)
        return true
      })
    },
    async openGitTagPalette(projectId) {
      if (!captureScope(projectId)) return
      fill('tagPalette', { open: true, projectId })
      await store.refreshGitTags(projectId)
    },
    closeGitTagPalette: () => fill('tagPalette'),
    openGitStashDialog: projectId => fill('stashDialog', { open: true, projectId }),
    closeGitStashDialog: () => fill('stashDialog'),
    submitGitStashDialog: input =>
      submit('stashDialog', async projectId => (await store.createGitStash(projectId, input)) !== null),
    openGitAmendMessageDialog: projectId => fill('amendMessageDialog', { open: true, projectId }),
    closeGitAmendMessageDialog: () => fill('amendMessageDialog'),
    submitGitAmendMessageDialog: async ({ message }) =>
      message.trim() !== '' &&
      (await submit('amendMessageDialog', projectId => store.amendLastGitCommitMessage(projectId, message))),
    openGitResetConfirm: (projectId, { sha, shortSha, subject }) =>
      fill('resetConfirm', {
        open: true,
        projectId,
        sha,
        shortSha,
        subject,
        dirty: git.repoSnapshots[projectId]?.summary.dirty ?? false,
      }),
    closeGitResetConfirm: () => fill('resetConfirm'),
    async submitGitResetConfirm(options) {
      const { sha } = git.resetConfirm
      if (!sha) return false
      return await submit('resetConfirm', projectId => store.resetGitBranch(projectId, sha, 'hard', options))
    },
  }
}
