import type { PullRequestEdit, PullRequestMergeRequest } from '@shared/pull-requests/records.ts'
import { useSharedDrafts } from '@/store/workspace/drafts/shared-drafts.ts'

export interface UnsentText<T> {
  read: () => T | undefined
  keep: (text: T | null) => void
}
/**
 * Text from a dialog about a pull request that the forge doesn't have: the dialog was closed, or the request failed. It is
 * restored when the dialog opens again, also in another window.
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

/** An edit, and the description on which it is based. */
export interface WrittenEdit extends PullRequestEdit {
  over?: string
}

export interface WrittenMerge extends PullRequestMergeRequest {
  deleteLocalEnv: boolean
}
