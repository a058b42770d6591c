export interface RateBudget {
  /** Adds the cost. Returns false and adds nothing if it would exceed the limit. */
  tryConsume: (cost: number) => boolean
}

/** Limits the total cost within any period of length `windowMs`. */
export function createRateBudget({
  limit,
  now = Date.now,
  windowMs,
}: {
  limit: number
  windowMs: number
  now?: () => number
}): RateBudget {
  let consumed: { at: number; cost: number }[] = []
  return {
    tryConsume(cost) {
      const at = now()
      consumed = consumed.filter(one => at - one.at < windowMs)
      const sum = consumed.reduce((all, one) => all + one.cost, cost)
      if (cost <= 0 || sum > limit) return false
      consumed.push({ at, cost })
      return true
    },
  }
}
