import { onDeactivated, ref } from 'vue'
import { keepPlaces, type RowGroup } from '@/model/app/keep-places.ts'

export interface StillRows<Group> {
  /**
   * Returns the groups with their rows in place. `list` tells apart lists within the same element, and those that the person gets
   * by a search or by choosing another order.
   */
  keep: (groups: readonly Group[], list?: string) => readonly Group[]
  /** Whether the rows stay in place now. */
  isStill: () => boolean
  /** For the element around the list. */
  listeners: Record<'pointerenter' | 'pointerleave' | 'focusin' | 'focusout', (event: Event) => void>
}

/** A list without a pointer that could rest on it, as on a phone. */
export interface WatchedList<Row> {
  /** Whether the person can see the list. Its rows then stay in place, and new ones are left out. */
  isShown: () => boolean
  /** Returns what a row's place shows now. Its height must stay the same. Without a result, the place is given up. */
  settle: (before: Row, now: Row | undefined) => Row | undefined
}

/**
 * Keeps the rows of a list that sorts itself in place while the pointer or the keyboard's focus is in it. Otherwise, news of an
 * agent could move another row under a press, and the next prompt would go to the wrong agent.
 */
export function useStillRows<Row, Group extends RowGroup<Row>>(
  keyOf: (row: Row) => string,
  keyOfGroup: (group: Group) => string = () => '',
  watched?: WatchedList<Row>,
): StillRows<Group> {
  const isPointed = ref(false)
  const hasFocus = ref(false)
  const isStill = () => (watched ? watched.isShown() : isPointed.value || hasFocus.value)
  const shown = new Map<string, readonly Group[]>()
  // A hidden list gets no events when the pointer leaves its place.
  onDeactivated(() => (isPointed.value = hasFocus.value = false))
  return {
    keep(groups, list = '') {
      const before = isStill() && shown.get(list)
      // An empty list is still loading, so its first rows are shown at once.
      const isKept = before && (!watched || before.some(({ rows }) => rows.length))
      const now = isKept
        ? keepPlaces(before, groups, keyOf, keyOfGroup, watched?.settle, watched !== undefined)
        : groups
      shown.set(list, now)
      return now
    },
    isStill,
    listeners: {
      pointerenter: () => (isPointed.value = true),
      pointerleave: () => (isPointed.value = false),
      focusin: () => (hasFocus.value = true),
      focusout: event => {
        const { currentTarget, relatedTarget } = event as FocusEvent
        hasFocus.value = (currentTarget as Element).contains(relatedTarget as Node | null)
      },
    },
  }
}
