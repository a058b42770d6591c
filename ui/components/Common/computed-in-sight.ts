import { computed, type ComputedRef } from 'vue'

/** Computes a list only while it is visible, and keeps the last result otherwise. Agents change the data all the time. */
export const computedInSight = <T>(isInSight: () => boolean, build: () => T): ComputedRef<T> =>
  computed<T>(last => (last === undefined || isInSight() ? build() : last))
