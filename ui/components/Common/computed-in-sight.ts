import { computed, type ComputedRef } from 'vue'

/** Builds a list only while it is in sight: agents change threads and branches all day, and each change would build it anew. */
export const computedInSight = <T>(isInSight: () => boolean, build: () => T): ComputedRef<T> =>
  computed<T>(last => (last === undefined || isInSight() ? build() : last))
