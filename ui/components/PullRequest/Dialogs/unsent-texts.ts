import type { PullRequestEdit, PullRequestMergeRequest } from '@shared/pull-requests/records.ts'
import type { DraftPath } from '@/model/workspace/pane-drafts.ts'
import { useSharedDrafts } from '@/store/workspace/drafts/shared-drafts.ts'

export interface UnsentText<T> {
  read: () => T | undefined
  keep: (text: T | null) => void
}
/**
 * Keeps the text of a pull request dialog that was closed without sending or whose request failed. The text is there again when
 * the dialog is next opened, also in another window.
 */
export function unsentText<T>(dialog: string, ...about: readonly (string | number)[]): UnsentText<T> {
  const drafts = useSharedDrafts()
  const path: DraftPath = ['pull-request-dialog', ...about, dialog]
  return {
    read: () => drafts.get('', path)?.value as T | undefined,
    keep(value) {
      if (value) drafts.set({ paneId: '', path, value, lifetime: {} })
      else drafts.delete('', path)
    },
  }
}

/** An edit, together with the description that the person saw when it began. */
export interface WrittenEdit extends PullRequestEdit {
  over?: string
}

export interface WrittenMerge extends PullRequestMergeRequest {
  deleteLocalEnv: boolean
}
