import type { GitLogCommit } from '@shared/contract/git.ts'

interface Slot {
  open: boolean
  projectId: string | null
}
interface InCheckout {
  /** Null in the project's own folder. */
  worktreePath: string | null
}
interface Form extends Slot {
  submitting: boolean
}

/** One record for each dialog: whoever wants it fills its record, and the dialog shows itself. */
export interface GitDialogSlots {
  /** Without a remote, where `remote` is null, a tag can't be pushed. */
  tagDialog: Form & { sha: string | null; shortSha: string | null; remote: string | null }
  tagPalette: Slot & { remote: string }
  stashDialog: Form & InCheckout
  stashPalette: Slot & InCheckout
  /** The last commit of a worktree is only known here. */
  amendMessageDialog: Form & InCheckout & { sha: string | null; commit: GitLogCommit | null }
  /** A hard reset, which destroys what isn't committed. */
  resetConfirm: Form & {
    sha: string | null
    shortSha: string | null
    subject: string | null
    /** The one that is checked out, which moves. */
    branch?: string | null
    /** There was something to lose when it was opened. */
    dirty: boolean
    /** All that there is to lose; null while that isn't known. */
    changes: string | null
    /** Somebody wrote on while the question stood there. */
    isNewer: boolean
    /** The last commit that the person knows of; null while that isn't known. */
    head: string | null
    /** Somebody committed meanwhile. */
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
