export interface SwipeStroke {
  kind: 'begin' | 'update' | 'end' | 'cancel'
  /** Distance since the start in pixels, positive towards the next panel. */
  x: number
  /** In pixels per millisecond. */
  velocityX: number
}
interface WheelStep {
  deltaX: number
  deltaY: number
  at: number
  /** The event isn't meant for the explorer: a modifier key is pressed, or another handler took it. */
  blocked: boolean
}
export interface WheelAnswer {
  consumed: boolean
  strokes: SwipeStroke[]
}
export interface WheelSwipeRecognizer {
  /** `mayGo` tells whether the element under the pointer leaves this direction to the swipe. 1 is towards the next panel. */
  wheel: (step: WheelStep, mayGo: (direction: 1 | -1) => boolean) => WheelAnswer
  /** Call this when no wheel event has come for `RELEASE_MS`. */
  release: () => WheelAnswer
  reset: () => void
  awaitsRelease: () => boolean
}

export const RELEASE_MS = 200
const MOMENTUM_GAP_MS = 25
const SAMPLE_MS = 60
const DECISION_PX = 6
const SIDEWAYS_RATIO = 1.25

/** Distinguishes swipes from scrolling. A trackpad's wheel events don't tell when the fingers are lifted. */
export function createWheelSwipeRecognizer(): WheelSwipeRecognizer {
  /** "released" ignores the remaining momentum; "scroll" leaves the events to the page. */
  let phase: 'pending' | 'swipe' | 'released' | 'scroll' = 'scroll'
  let previous: WheelStep | null = null
  let sawVertical = false
  let [x, y] = [0, 0]
  let samples: { at: number; x: number }[] = []

  const left = (strokes: SwipeStroke[] = []): WheelAnswer => ({ consumed: false, strokes })
  const taken = (strokes: SwipeStroke[] = []): WheelAnswer => ({ consumed: true, strokes })
  function stroke(kind: SwipeStroke['kind'], at: number): SwipeStroke {
    const [first, last] = [samples[0], samples.at(-1)]
    const span = first && last && at - last.at <= SAMPLE_MS ? last.at - first.at : 0
    return { kind, x, velocityX: span > 0 ? (last!.x - first!.x) / span : 0 }
  }
  function startsAnew({ deltaX, at }: WheelStep): boolean {
    if (!previous) return true
    if (phase === 'pending' || phase === 'swipe') return false
    const gap = at - previous.at
    if (gap > RELEASE_MS) return true
    if (phase !== 'released' || gap <= MOMENTUM_GAP_MS) return false
    const [now, before] = [Math.abs(deltaX), Math.abs(previous.deltaX)]
    return Math.sign(deltaX) !== Math.sign(previous.deltaX) || (before >= 4 && now < before / 2)
  }

  return {
    wheel(step, mayGo) {
      const { at, blocked, deltaX, deltaY } = step
      if (blocked) {
        const wasSwiping = phase === 'swipe'
        phase = 'scroll'
        previous = step
        return left(wasSwiping ? [stroke('cancel', at)] : [])
      }
      if (startsAnew(step)) {
        phase = 'pending'
        sawVertical = false
        ;[x, y] = [0, 0]
        samples = [{ at, x: 0 }]
      }
      previous = step
      if (phase === 'released') return taken()
      if (phase === 'scroll') return left()
      // Movement that is exactly horizontal is only momentum, so the fingers were lifted.
      if (phase === 'swipe' && sawVertical && deltaY === 0 && deltaX !== 0) {
        phase = 'released'
        return taken([stroke('end', at)])
      }
      sawVertical ||= deltaY !== 0
      x += deltaX
      y += deltaY
      samples.push({ at, x })
      while (samples.length > 2 && at - samples[0]!.at > SAMPLE_MS) samples.shift()
      if (phase === 'swipe') return taken([stroke('update', at)])

      if (Math.abs(deltaX) < Math.abs(deltaY) || !mayGo(x < 0 ? -1 : 1)) {
        phase = 'scroll'
        return left()
      }
      if (Math.abs(x) + Math.abs(y) < DECISION_PX) return taken()
      if (Math.abs(x) < SIDEWAYS_RATIO * Math.abs(y)) {
        phase = 'scroll'
        return left()
      }
      phase = 'swipe'
      return taken([stroke('begin', at)])
    },
    release() {
      const wasSwiping = phase === 'swipe'
      phase = wasSwiping ? 'released' : 'scroll'
      return wasSwiping ? taken([stroke('end', (previous?.at ?? 0) + RELEASE_MS)]) : left()
    },
    reset: () => void (phase = 'scroll'),
    awaitsRelease: () => phase === 'pending' || phase === 'swipe',
  }
}

const RUBBER_SHARE = 0.15
/** Offset of the panels during a swipe. Past the last one, they move less and less. */
export function swipeOffset(x: number, width: number, hasTarget: boolean): number {
  if (hasTarget) return Math.max(-width, Math.min(width, x))
  const most = RUBBER_SHARE * width
  return Math.sign(x) * most * (1 - Math.exp((-Math.abs(x) * 0.3) / most))
}
export function isSwipeFar({ velocityX, x }: Pick<SwipeStroke, 'x' | 'velocityX'>, width: number): boolean {
  const isFlick = Math.abs(x) >= 16 && Math.abs(velocityX) >= 0.5 && Math.sign(velocityX) === Math.sign(x)
  return isFlick || Math.abs(x) >= width / 4
}
