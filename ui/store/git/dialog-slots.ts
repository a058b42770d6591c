/*
 * Opens, closes and submits the git dialogs and palettes, which live as slots in the shared `git`
 * state. Opening puts a fresh object in the slot, and closing puts the defaults back. Creating a
 * tag and resetting a branch go through `submit`, which hands the work a callback that closes the
 * dialog only while the slot still holds the same object. Before a reset, the worktree is read
 * again and compared with what the dialog held, and a difference that matters leaves the dialog
 * open for another confirmation.
 */
import type { GitLogCommit } from '@shared/contract/git.ts'
import { defaultDialogSlots, type GitDialogSlots } from '@/model/git/dialog-slots.ts'
import type { GitStartPoint } from '@/model/git/state.ts'
import type { GitActionOptions } from './git-mutations.ts'
import type { GitStoreContext } from './git-store-context.ts'
import type { GitOperationControls } from './operation-controls.ts'
import { nameMainRemote } from './main-remote.ts'
import type { RepositoryReads } from './repository-reads.ts'
import type { GitStashesAndTags } from './stashes-and-tags.ts'

export interface GitDialogOperations {
  openGitTagDialog: (projectId: string, commit: GitStartPoint) => void
  closeGitTagDialog: () => void
  /** Creates the tag, and pushes it if wanted. If only the push fails, the tag stays, and the push shows its own error. */
  submitGitTagDialog: (
    input: { name: string; message?: string | null; push?: boolean },
    options?: GitActionOptions,
  ) => Promise<{ isPushed: boolean } | null>
  openGitTagPalette: (projectId: string) => Promise<void>
  closeGitTagPalette: () => void
  openGitStashPalette: (projectId: string, worktreePath?: string | null) => Promise<void>
  closeGitStashPalette: () => void
  openGitStashDialog: (projectId: string, worktreePath?: string | null) => void
  closeGitStashDialog: () => void
  openGitAmendMessageDialog: (
    projectId: string,
    last?: { worktreePath: string; commit: GitLogCommit },
  ) => void
  closeGitAmendMessageDialog: () => void
  /** Opens the question before a reset, and refreshes the list of uncommitted changes that the reset would delete. */
  openGitResetConfirm: (projectId: string, commit: GitStartPoint & { subject: string }) => void
  closeGitResetConfirm: () => void
  submitGitResetConfirm: (options?: { stashFirst?: boolean }) => Promise<boolean>
}

export function createGitDialogSlots(
  { state, captureScope }: GitStoreContext,
  store: Pick<RepositoryReads, 'refreshGitWorktree'> &
    Pick<GitOperationControls, 'resetGitBranch'> &
    Pick<GitStashesAndTags, 'createGitTag' | 'pushGitTag' | 'refreshGitStashes' | 'refreshGitTags'>,
): GitDialogOperations {
  const { git } = state
  const fill = <K extends keyof GitDialogSlots>(slot: K, values: Partial<GitDialogSlots[K]> = {}): void =>
    // The dialog gets a new object each time it is opened. A late reply for a closed dialog then can't close the next one.
    void Object.assign(git, { [slot]: { ...defaultDialogSlots()[slot], ...values } })

  // Runs `work` for the dialog's project. The work can call `onDone` before it resolves, so the
  // dialog needn't stay open until everything has ended. Without a project, nothing runs and the
  // result is false.
  async function submit(
    slot: 'tagDialog' | 'resetConfirm',
    work: (projectId: string, onDone: () => void) => Promise<boolean>,
  ): Promise<boolean> {
    const dialog = git[slot]
    if (!dialog.projectId) return false
    return await work(dialog.projectId, () => git[slot] === dialog && fill(slot))
  }

  // Reads the worktree and notes in the reset dialog what a hard reset would discard. It writes
  // only if the slot is still about the same project and commit, because another dialog may have
  // been opened during the read. It returns whatever the slot holds afterwards, so a caller must
  // compare the sha itself.
  async function readWhatIsLost(projectId: string, sha: string): Promise<typeof git.resetConfirm> {
    const worktree = await store.refreshGitWorktree(projectId)
    const files = worktree && [...worktree.staged, ...worktree.unstaged]
    // A fingerprint that differs as soon as a path or a content key does. One unstaged `cart.ts`
    // with the content key `read` gives `[["cart.ts","read"]]`.
    const changes = files && JSON.stringify(files.map(({ contentKey, path }) => [path, contentKey]))
    const dialog = git.resetConfirm
    if (dialog.projectId === projectId && dialog.sha === sha)
      Object.assign(dialog, {
        dirty: worktree?.summary.dirty ?? true,
        changes,
        head: worktree?.summary.headSha ?? dialog.head,
      })
    return dialog
  }

  return {
    openGitTagDialog(projectId, { sha, shortSha }) {
      fill('tagDialog', { open: true, projectId, sha, shortSha })
      const dialog = git.tagDialog
      // The remote's name arrives later and goes to this object, not to whatever the slot holds by
      // then, so a slow reply can't change a newer dialog.
      void nameMainRemote(captureScope(projectId)?.path).then(remote => (dialog.remote = remote))
    },
    closeGitTagDialog: () => fill('tagDialog'),
    async submitGitTagDialog({ name: given, message = null, push = false }, options) {
      const name = given.trim()
      // Taken before the work starts, because the slot is emptied when the dialog closes, and the
      // push still needs the project.
      const { projectId, sha } = git.tagDialog
      // A name of spaces only is empty after trimming, so no tag is created.
      if (!name || !sha) return null
      const isDone = await submit(
        'tagDialog',
        async (id, onDone) =>
          (await store.createGitTag(id, { name, sha, message }, { ...options, onDone })) !== null,
      )
      if (!isDone) return null
      // The tag is created and the dialog is closed. Only then the tag is pushed, because that may take long.
      return { isPushed: push && (await store.pushGitTag(projectId!, name)) }
    },
    async openGitTagPalette(projectId) {
      if (!captureScope(projectId)) return
      fill('tagPalette', { open: true, projectId })
      const palette = git.tagPalette
      void nameMainRemote(captureScope(projectId)?.path).then(remote => (palette.remote = remote))
      await store.refreshGitTags(projectId)
    },
    closeGitTagPalette: () => fill('tagPalette'),
    async openGitStashPalette(projectId, worktreePath = null) {
      if (!captureScope(projectId)) return
      fill('stashPalette', { open: true, projectId, worktreePath })
      await store.refreshGitStashes(projectId)
    },
    closeGitStashPalette: () => fill('stashPalette'),
    openGitStashDialog: (projectId, worktreePath = null) =>
      fill('stashDialog', { open: true, projectId, worktreePath }),
    closeGitStashDialog: () => fill('stashDialog'),
    openGitAmendMessageDialog(projectId, last) {
      // If the caller names no commit, the first of the project's recent commits is used. If that
      // isn't known either, the sha is null.
      const sha = (last?.commit ?? git.repoSnapshots[projectId]?.recentCommits[0])?.sha ?? null
      fill('amendMessageDialog', { open: true, projectId, sha, ...last })
    },
    closeGitAmendMessageDialog: () => fill('amendMessageDialog'),
    openGitResetConfirm(projectId, { sha, shortSha, subject }) {
      // Without a snapshot, the worktree counts as dirty, so unknown changes are treated as
      // something to lose until the read below has ended.
      const { branch, dirty = true, headSha: head = null } = git.repoSnapshots[projectId]?.summary ?? {}
      fill('resetConfirm', { open: true, projectId, sha, shortSha, subject, branch, dirty, head })
      void readWhatIsLost(projectId, sha)
    },
    closeGitResetConfirm: () => fill('resetConfirm'),
    async submitGitResetConfirm(options) {
      // These are the values from before the new read, which overwrites `changes`, `dirty` and
      // `head` in the same dialog.
      const { branch, changes, dirty: wasAsked, head, sha, shortSha } = git.resetConfirm
      if (!sha) return false
      return await submit('resetConfirm', async (projectId, onDone) => {
        const dialog = await readWhatIsLost(projectId, sha)
        if (dialog.sha !== sha) return false
        // If files were edited or commits made while the dialog was open, the person must confirm again.
        dialog.isNewer = wasAsked && !options?.stashFirst && changes !== null && dialog.changes !== changes
        // A head that wasn't known before the read can't count as moved.
        dialog.isMoved = head !== null && dialog.head !== head
        // A moved head stops the reset even with `stashFirst`, whereas newer edits alone don't,
        // since `isNewer` is then false. If the dialog took the worktree for clean and it is now
        // dirty, this press returns false. The next one finds `wasAsked` true and goes on, unless
        // something has changed again.
        if (dialog.isMoved || (dialog.dirty && (!wasAsked || dialog.isNewer))) return false
        const seen = { branch, head: dialog.head, shortSha }
        return await store.resetGitBranch(projectId, sha, 'hard', { ...options, onDone, ...seen })
      })
    },
  }
}
