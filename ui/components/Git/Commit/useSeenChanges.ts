import type { GitWorktreeChange } from '@shared/contract/git.ts'
import { watch } from 'vue'

/** Who commits sooner has not read that another file has come into the list. */
const UNREAD_MS = 1000

/** Gives the files that stood in the list long enough to be meant by who pressed “Commit all” then. */
export function useSeenChanges(changes: () => readonly GitWorktreeChange[]): (pressedAt: number) => string[] {
  let cameAt = new Map<string, number>()
  const list = () => changes().map(({ path }) => path)
  watch(
    list,
    paths => {
      // The first ones are what the list was opened for.
      const now = cameAt.size ? performance.now() : -Infinity
      cameAt = new Map(paths.map(path => [path, cameAt.get(path) ?? now]))
    },
    { immediate: true, flush: 'sync' },
  )
  return pressedAt => {
    const seen = list().filter(path => pressedAt - cameAt.get(path)! >= UNREAD_MS)
    // Another list altogether.
    return seen.length ? seen : list()
  }
}
