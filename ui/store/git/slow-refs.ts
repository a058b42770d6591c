import { reactive } from 'vue'
import { whileLoading } from '../app/while-loading.ts'

/** A sign that comes sooner would only flicker. */
const SIGN_MS = 300

const atWork = new Set<string>()
const slow = reactive(new Set<string>())

const keyOf = (projectId: string, ref: string) => `${projectId}:${ref}`
/** Whether what a person does with a branch, a commit, a worktree or a change takes its time: its row shows that. */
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
/** For what waits for a remote or a disk: gives false at once while the same is done already. */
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

/** A changed file or folder, or all of a section, in the project's own working tree or in a worktree. */
export const changeRef = (worktreePath: string | null | undefined, path: string): string =>
  `${worktreePath ?? ''}\n${path}`
