import { computed, type ComputedRef, shallowRef } from 'vue'
import { type ActivityTarget, activityTargetKey } from '@/model/assistant/client-tool.ts'

/** Minimum time to highlight an item, so that short activities are visible, too. */
const SHOWN_MS = 700
interface Activity {
  id: string
  targets: readonly ActivityTarget[]
  startedAtMs: number
}
const activities = shallowRef<readonly Activity[]>([])
let count = 0

const activeTargets = computed((): readonly ActivityTarget[] => {
  const all = activities.value.flatMap(({ targets }) => targets)
  return [
    ...new Map(all.toReversed().map(target => [activityTargetKey(target), target])).values(),
  ].toReversed()
})
function beginActivity(targets: readonly ActivityTarget[]): () => void {
  if (!targets.length) return () => {}
  const startedAtMs = Date.now()
  const activity = { id: `activity-${++count}`, targets, startedAtMs }
  activities.value = [...activities.value, activity]
  let isOver = false
  return () => {
    if (isOver) return
    isOver = true
    const remove = () => (activities.value = activities.value.filter(other => other !== activity))
    setTimeout(remove, Math.max(0, SHOWN_MS - (Date.now() - startedAtMs)))
  }
}

/** The items that the assistant is working on. The page highlights them. */
export const useClientToolActivity = (): {
  activeTargets: ComputedRef<readonly ActivityTarget[]>
  beginActivity: (targets: readonly ActivityTarget[]) => () => void
} => ({ activeTargets, beginActivity })
