import type { PullRequestMergeRequest } from '@shared/pull-requests/records.ts'

/**
 * What was written in a dialog about a pull request and isn't at its forge: closed by mistake, refused, or not confirmed.
 * It stands there again when the dialog is opened the next time.
 */
const texts = new Map<string, unknown>()

export interface UnsentText<T> {
  read: () => T | undefined
  keep: (text: T | null) => void
}
export function unsentText<T>(dialog: string, projectId: string, number: number): UnsentText<T> {
  const key = `${dialog}:${projectId}#${number}`
  return {
    read: () => texts.get(key) as T | undefined,
    keep(text) {
      if (text) texts.set(key, text)
      else texts.delete(key)
    },
  }
}

/** A merge as it was asked for, with what goes here afterwards. */
export interface WrittenMerge extends PullRequestMergeRequest {
  deleteLocalEnv: boolean
}
