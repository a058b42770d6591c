import type { PullRequestEdit, PullRequestMergeRequest } from '@shared/pull-requests/records.ts'
import { useSharedDrafts } from '@/store/workspace/drafts/shared-drafts.ts'

export interface UnsentText<T> {
  read: () => T | undefined
  keep: (text: T | null) => void
}
/**
 * What was written in a dialog about a pull request and isn't at its forge: closed by mistake, refused, or not confirmed.
 * It stands there again when the dialog is opened the next time, also in another window.
 */
export function unsentText<T>(dialog: string, ...about: readonly (string | number)[]): UnsentText<T> {
  const drafts = useSharedDrafts()
  const path = ['pull-request-dialog', ...about, dialog]
  return {
    read: () => drafts.get('', path)?.value as T | undefined,
    keep(value) {
      if (value) drafts.set({ paneId: '', path, value, lifetime: {} })
      else drafts.delete('', path)
    },
  }
}

/** An edit, with the description over which it was written. */
export interface WrittenEdit extends PullRequestEdit {
  over?: string
}

/** A merge as it was asked for, with what goes here afterwards. */
export interface WrittenMerge extends PullRequestMergeRequest {
  deleteLocalEnv: boolean
}
