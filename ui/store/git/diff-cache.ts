import { onAppStateReset } from '../app/state-reset.ts'
import { state } from '../app/state.ts'

const DIFF_CACHE_SIZE = 200

/** From the least to the most recently used. */
const diffs = new Map<string, unknown>()

export function commitDiffCacheKey(cwd: string, sha: string, context: number, path = ''): string {
  return `commit:${cwd}:${sha}:${path}:${context}`
}
export function refDiffCacheKey(cwd: string, from: string, to: string, context: number, path = ''): string {
  return `ref:${cwd}:${from}..${to}:${path}:${context}`
}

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
