import { shallowRef, watch } from 'vue'
import { projectIdOfKey } from '@/model/app/keys.ts'

/** By then they have been read anew. */
const READ_MS = 1000

/**
 * With each checkout and commit another branch would stand first, a while after the press that did it and under the next one.
 * So all stand as they did when they came into sight; one that wasn't to be seen comes to the top as it is checked out.
 */
export function useKeptBranchPlaces(options: {
  isInSight: () => boolean
  /** How many of a project are shown at first. */
  limit: () => number
}): (id: string, rank: string, isCurrent: boolean) => string {
  const { isInSight, limit } = options
  const ranks = new Map<string, string>()
  let raised = 0
  const isKept = shallowRef(false)
  watch(
    isInSight,
    (isSeen, _, onCleanup) => {
      isKept.value = false
      ranks.clear()
      const timer = isSeen && setTimeout(() => (isKept.value = true), READ_MS)
      onCleanup(() => timer && clearTimeout(timer))
    },
    { flush: 'sync', immediate: true },
  )

  function isCut(id: string, rank: string): boolean {
    const isBefore = ([other, otherRank]: [string, string]) =>
      projectIdOfKey(other) === projectIdOfKey(id) && otherRank > rank
    return [...ranks].filter(isBefore).length >= limit()
  }
  return (id, rank, isCurrent) => {
    if (!isKept.value) return rank
    const kept = ranks.get(id)
    if (kept && !(isCurrent && isCut(id, kept))) return kept
    const next = kept ? `top ${String(++raised).padStart(9, '0')}` : rank
    ranks.set(id, next)
    return next
  }
}
