import { onAppStateReset } from '../app/state-reset.ts'
import { state } from '../app/state.ts'

const DIFF_CACHE_SIZE = 200

/** Cached diffs, from the least to the most recently used. */
const diffs = new Map<string, unknown>()

interface ChangedFile {
  path: string
  previousPath?: string | null
}
const fileKey = ({ path, previousPath }: ChangedFile) => `${previousPath ?? ''}:${path}`

export const commitDiffCacheKey = (projectId: string, sha: string, file: ChangedFile): string =>
  `commit:${projectId}:${sha}:${fileKey(file)}`
export const refDiffCacheKey = (projectId: string, base: string, head: string, file: ChangedFile): string =>
  `ref:${projectId}:${base}..${head}:${fileKey(file)}`

export const pullRequestDiffCacheKey = (pullRequestKey: string, head: string, file: ChangedFile): string =>
  `pull-request:${pullRequestKey}:${head}:${fileKey(file)}`

/** `revision` identifies the file's content, so a changed file gets another key. */
export const worktreeDiffCacheKey = (id: string, section: string, path: string, revision: string): string =>
  `worktree:${id}:${section}:${path}:${revision}`

export function getCachedDiff<T>(key: string): T | undefined {
  const diff = diffs.get(key)
  if (diff !== undefined) setCachedDiff(key, diff)
  return diff as T | undefined
}
export function setCachedDiff(key: string, diff: unknown): void {
  diffs.delete(key)
  diffs.set(key, diff)
  if (diffs.size > DIFF_CACHE_SIZE) diffs.delete(diffs.keys().next().value!)
}
onAppStateReset(state, () => diffs.clear(), { detached: true })

const MAX_LOOKED_AT = 100
/** Stores data that a pane shows. If there is too much, the oldest is dropped. A pane that still needs it loads it again. */
export function putLookedAt<T>(records: Record<string, T | null>, key: string, value: T): void {
  records[key] = value
  const keys = Object.keys(records)
  if (keys.length > MAX_LOOKED_AT) delete records[keys.find(other => other !== key)!]
}
