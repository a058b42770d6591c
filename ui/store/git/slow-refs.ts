import { reactive } from 'vue'
import { whileLoading } from '../app/while-loading.ts'

/** After this a person wonders whether their press was heard. */
const SIGN_MS = 300

const atWork = new Set<string>()
const slow = reactive(new Set<string>())

const keyOf = (projectId: string, ref: string) => `${projectId}:${ref}`
/** Whether a command that a person gave for a branch, a commit or a worktree takes its time: its row shows that. */
export const isRefSlow = (projectId: string, ref: string): boolean => slow.has(keyOf(projectId, ref))

/** Gives false at once while something else is done with the same: who sees no sign yet presses again. */
export async function onceAtRef<T>(
  projectId: string,
  ref: string,
  work: () => Promise<T>,
): Promise<T | false> {
  const key = keyOf(projectId, ref)
  if (atWork.has(key)) return false
  const timer = setTimeout(() => slow.add(key), SIGN_MS)
  return await whileLoading(atWork, key, work).finally(() => {
    clearTimeout(timer)
    slow.delete(key)
  })
}
