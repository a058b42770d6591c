import type { GitLogCommit } from '@shared/contract/git.ts'

interface Slot {
  open: boolean
  projectId: string | null
}
interface InCheckout {
  /** Null for the project's own checkout. */
  worktreePath: string | null
}
interface Form extends Slot {
  submitting: boolean
}

export interface GitDialogSlots {
  /** `remote` is null when the repository has none. Tags can't be pushed then. */
  tagDialog: Form & { sha: string | null; shortSha: string | null; remote: string | null }
  tagPalette: Slot & { remote: string | null }
  stashDialog: Form & InCheckout
  stashPalette: Slot & InCheckout
  /** `commit` is the worktree's last commit. It is kept here, because the store only has those of the projects' checkouts. */
  amendMessageDialog: Form & InCheckout & { sha: string | null; commit: GitLogCommit | null }
  /** Confirms a hard reset, which discards uncommitted changes. */
  resetConfirm: Form & {
    sha: string | null
    shortSha: string | null
    subject: string | null
    /** The current branch, which the reset moves. */
    branch?: string | null
    /** Whether there were uncommitted changes when the dialog opened. */
    dirty: boolean
    /** Summary of the uncommitted changes; null until they are read. */
    changes: string | null
    isNewer: boolean
    /** HEAD as the dialog showed it; null until it is read. */
    head: string | null
    isMoved: boolean
  }
}

export function defaultDialogSlots(): GitDialogSlots {
  const slot = { open: false, projectId: null }
  const form = { ...slot, submitting: false }
  const commit = { sha: null, shortSha: null }
  return {
    tagDialog: { ...form, ...commit, remote: 'origin' },
    tagPalette: { ...slot, remote: 'origin' },
    stashDialog: { ...form, worktreePath: null },
    stashPalette: { ...slot, worktreePath: null },
    amendMessageDialog: { ...form, worktreePath: null, sha: null, commit: null },
    resetConfirm: {
      ...form,
      ...commit,
      subject: null,
      dirty: false,
      changes: null,
      isNewer: false,
      head: null,
      isMoved: false,
    },
  }
}
