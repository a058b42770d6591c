import { reactive } from 'vue'
import { whileLoading } from '../app/while-loading.ts'

/** A spinner that is shown sooner would only flicker. */
const SIGN_MS = 300

const atWork = new Set<string>()
const slow = reactive(new Set<string>())

const keyOf = (projectId: string, ref: string) => `${projectId}:${ref}`
/** Whether a command on this branch, commit, worktree or change takes long, so that its row shows a spinner. */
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
/** Like `whileAtRef`, but resolves to false at once if the same command is already running. */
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

/** Key of a changed file, folder or section in the project's own folder or a worktree. */
export const changeRef = (worktreePath: string | null | undefined, path: string): string =>
  `${worktreePath ?? ''}\n${path}`
