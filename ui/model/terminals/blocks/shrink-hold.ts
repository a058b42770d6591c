const HOLD_MS = 500

/** A number that rises at once, but falls only when it stays lower: programs clear their lines to draw them again. */
export interface ShrinkHold {
  readonly value: number
  /** A fall waits. */
  readonly isDropping: boolean
  read: (next: number) => number
  reset: () => void
}

export function createShrinkHold(initial: number, now = () => performance.now()): ShrinkHold {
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
        lowerSince ??= now()
        if (now() - lowerSince < HOLD_MS) return value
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
