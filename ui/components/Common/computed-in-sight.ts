import { computed, type ComputedRef } from 'vue'

/** Computes a list only while it is visible, as agents change its data all day. */
export const computedInSight = <T>(isInSight: () => boolean, build: () => T): ComputedRef<T> =>
  computed<T>(last => (last === undefined || isInSight() ? build() : last))
