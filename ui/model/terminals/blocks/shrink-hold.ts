const HOLD_MS = 500

/**
 * A number that rises at once but falls only after a delay. Without it, the height would jump while programs clear lines to
 * redraw them.
 */
export interface ShrinkHold {
  readonly value: number
  /** A lower value is waiting for the delay to end. */
  readonly isDropping: boolean
  read: (next: number) => number
  reset: () => void
}

export function createShrinkHold(initial: number): ShrinkHold {
  let value = initial
  let lowerSince: number | null = null
  return {
    get value() {
      return value
    },
    get isDropping() {
      return lowerSince !== null
    },
    read(next) {
      if (next < value) {
        lowerSince ??= performance.now()
        if (performance.now() - lowerSince < HOLD_MS) return value
      }
      lowerSince = null
      return (value = next)
    },
    reset() {
      value = initial
      lowerSince = null
    },
  }
}
