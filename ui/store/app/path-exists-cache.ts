import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { onAppStateReset } from './state-reset.ts'
import { state } from './state.ts'

/** After this time, missing files are checked again. Existing files are assumed to stay. */
const MISSING_MS = 15_000

interface Answer {
  exists: boolean
  checkedAt: number
}
const answers = new Map<string, Map<string, Answer>>()
const pending = new Map<string, Map<string, Promise<void>>>()
const listeners = new Set<() => void>()

/** Returns null if it is unknown whether the path exists. `checkPathsExist` then asks the backend. */
export function cachedPathExists(cwd: string, path: string): boolean | null {
  const answer = answers.get(cwd)?.get(path)
  if (!answer || (!answer.exists && Date.now() - answer.checkedAt > MISSING_MS)) return null
  return answer.exists
}

/**
 * Asks the backend about all unknown paths in one request, and waits for requests that already run. Paths stay unknown if it
 * fails.
 */
export async function checkPathsExist(cwd: string, paths: readonly string[]): Promise<void> {
  if (!cwd || !hasBackend()) return
  const asked = pending.get(cwd) ?? new Map<string, Promise<void>>()
  pending.set(cwd, asked)
  const unknown = [...new Set(paths)].filter(path => cachedPathExists(cwd, path) === null)
  const missing = unknown.filter(path => !asked.has(path))
  if (missing.length) {
    const answered = ask(cwd, missing, asked)
    for (const path of missing) asked.set(path, answered)
  }
  await Promise.all(unknown.flatMap(path => asked.get(path) ?? []))
}
async function ask(cwd: string, paths: string[], asked: Map<string, Promise<void>>): Promise<void> {
  const found = await invokeBackend('check_paths_exist', { cwd, paths }).catch(() => null)
  // The cache was cleared meanwhile, so the reply is outdated.
  if (pending.get(cwd) !== asked) return
  const known = answers.get(cwd) ?? new Map<string, Answer>()
  const checkedAt = Date.now()
  for (const path of paths) {
    asked.delete(path)
    if (found) known.set(path, { exists: found.includes(path), checkedAt })
  }
  answers.set(cwd, known)
  tell()
}
function tell(): void {
  for (const listener of new Set(listeners)) listener()
}

export function onPathExistsChange(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}
/** Call when missing files may have been created. */
export function forgetMissingPaths(): void {
  for (const known of answers.values())
    for (const [path, { exists }] of known) if (!exists) known.delete(path)
  tell()
}
function clearPathExistsCache(): void {
  answers.clear()
  pending.clear()
}
onAppStateReset(state, clearPathExistsCache, { detached: true })
