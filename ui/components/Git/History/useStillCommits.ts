import { type Ref, shallowRef, watch } from 'vue'
import { usePaneDataVisibility } from '@/components/Common/Panes/usePaneDataVisibility.ts'
import { UNSEEN_MS, useHandAmongRows } from '@/components/Common/useHandAmongRows.ts'
import { lastCommandAt } from '@/platform/last-command.ts'
import { isCommanded } from '@/store/git/command-news.ts'

/** What somebody has turned to, or has just changed, is read by then. */
const READ_MS = 2000

/** Whether what changes in a checkout now was most likely asked for here: somebody has turned to it, or gave a command there. */
export function useAwaited(place: () => string, cwd: () => string | undefined): () => boolean {
  const isAtWork = () => isCommanded(cwd() ?? '')
  let turnedAt = performance.now()
  watch([place, usePaneDataVisibility(), isAtWork], () => (turnedAt = performance.now()), { flush: 'sync' })
  return () => isAtWork() || performance.now() - Math.max(turnedAt, lastCommandAt()) < READ_MS
}

/**
 * A history grows at its top: the commit of an agent would put another one under a hand that is on its way. It waits until the hand
 * rests or has left. What the person does themselves, or turns to, is shown at once.
 */
export function useStillCommits<T extends { key: string }>(of: {
  rows: () => readonly T[]
  /** Another text means another history. */
  place: () => string
  /** Where the person's commands change it. */
  cwd: () => string | undefined
}): { rows: Readonly<Ref<readonly T[]>>; handlers: ReturnType<typeof useHandAmongRows>['handlers'] } {
  const { handlers, isSteady } = useHandAmongRows()
  const isAwaited = useAwaited(of.place, of.cwd)

  const shown = shallowRef(of.rows())
  let [before, movedAt] = [shown.value, -Infinity]
  watch(
    [of.rows, isSteady] as const,
    ([rows, isHeld], [, wasHeld]) => {
      if (isHeld && !wasHeld && performance.now() - movedAt < UNSEEN_MS) {
        shown.value = before
        return
      }
      const isMoved = shown.value.some(({ key }, index) => key !== rows[index]?.key)
      if (isMoved && isHeld && !isAwaited()) {
        // Older ones come below: they move none, and somebody may have asked for them.
        const last = rows.findIndex(({ key }) => key === shown.value.at(-1)?.key)
        if (last >= 0 && last < rows.length - 1) shown.value = [...shown.value, ...rows.slice(last + 1)]
        return
      }
      if (isMoved) {
        before = shown.value
        movedAt = isAwaited() ? -Infinity : performance.now()
      }
      shown.value = rows
    },
    { flush: 'sync' },
  )
  return { rows: shown, handlers }
}
