import { reactive } from 'vue'
import { whileLoading } from '../app/while-loading.ts'

/** Delay before a command's spinner appears, in milliseconds. Spinners of shorter commands would only flicker. */
const SIGN_MS = 300

const atWork = new Set<string>()
const slow = reactive(new Set<string>())

const keyOf = (projectId: string, ref: string) => `${projectId}:${ref}`
/** Whether a command on this branch, commit, worktree or file takes so long that its row must show a spinner. */
export const isRefSlow = (projectId: string, ref: string): boolean => slow.has(keyOf(projectId, ref))

export async function whileAtRef<T>(projectId: string, ref: string, work: () => Promise<T>): Promise<T> {
  const key = keyOf(projectId, ref)
  const timer = setTimeout(() => slow.add(key), SIGN_MS)
  try {
    return await whileLoading(atWork, key, work)
  } finally {
    clearTimeout(timer)
    if (!atWork.has(key)) slow.delete(key)
  }
}
/** Runs a command like `whileAtRef`. Resolves to false immediately if the same command is already running. */
export async function onceAtRef<T>(
  projectId: string,
  ref: string,
  what: string,
  work: () => Promise<T>,
): Promise<T | false> {
  const key = keyOf(projectId, `${what} ${ref}`)
  if (atWork.has(key)) return false
  return await whileLoading(atWork, key, () => whileAtRef(projectId, ref, work))
}

/**
 * Returns a key for changes in the project's own folder or a worktree. `path` names a file, a folder or a section of the list.
 */
export const changeRef = (worktreePath: string | null | undefined, path: string): string =>
  `${worktreePath ?? ''}\n${path}`
