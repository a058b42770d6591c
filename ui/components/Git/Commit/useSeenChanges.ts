import type { GitWorktreeChange } from '@shared/contract/git.ts'
import { watch } from 'vue'

/** Who commits sooner has not read that another file has come into the list. */
const UNREAD_MS = 1000

/** Gives the files that stood in the list long enough to be meant by who pressed “Commit all” then, and those they changed themselves. */
export function useSeenChanges(
  changes: () => readonly GitWorktreeChange[],
  isOwnChange: () => boolean,
): (pressedAt: number) => string[] {
  let cameAt = new Map<string, number>()
  const list = () => changes().map(({ path }) => path)
  watch(
    list,
    paths => {
      // The first ones are what the list was opened for.
      const now = cameAt.size && !isOwnChange() ? performance.now() : -Infinity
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

/**
 * Gives what a commit pane said long enough to be meant by who pressed then: an agent that stages, commits or switches the
 * branch in the same folder changes what the button does. What the person changes themselves counts at once.
 */
export function useSeenState<T>(source: {
  folder: () => string
  state: () => T
  isOwnChange: () => boolean
}): (pressedAt: number) => T {
  const { folder, isOwnChange, state } = source
  let before = state()
  let changedAt = -Infinity
  watch(
    [state, folder] as const,
    ([now, place], [last, lastPlace]) => {
      if (place !== lastPlace || isOwnChange()) before = now
      else if (performance.now() - changedAt >= UNREAD_MS) before = last
      changedAt = performance.now()
    },
    { flush: 'sync' },
  )
  return pressedAt => (pressedAt - changedAt < UNREAD_MS ? before : state())
}
