import { watch } from 'vue'
import { usePaneDataVisibility } from '@/components/Common/Panes/usePaneDataVisibility.ts'
import { lastCommandAt } from '@/platform/hand.ts'

/** By then it is done, noticed and read. */
const COMMAND_MS = 3000

/** Says whether what the pane learns now may come of a command that somebody gave in a terminal: just before, or while the pane was out of sight. */
export function useOwnCommands(): () => boolean {
  const isVisible = usePaneDataVisibility()
  let [leftAt, shownAt] = [-Infinity, performance.now()]
  watch(
    isVisible,
    isShown => {
      if (isShown) shownAt = performance.now()
      else leftAt = performance.now()
    },
    { flush: 'sync' },
  )
  return () => {
    const givenAt = lastCommandAt()
    const learnableAt = givenAt > leftAt ? Math.max(givenAt, shownAt) : givenAt
    return performance.now() - learnableAt < COMMAND_MS
  }
}
