/*
 * Computes the motion of the tab overview: throwing, springing back, dragging past an edge and
 * zooming. The frame functions keep no state: a caller feeds the last result back in with the
 * elapsed milliseconds until it settles or reaches its target. They solve the motion over time
 * instead of adding up small steps, so the frame rate hardly affects the path. A tracker turns
 * pointer samples into the starting velocity of a throw.
 */
import { clamp, type Point, type Range } from './overview-map.ts'

const DECAY_MS = 160
const SPRING = 0.025
const SETTLED_SPEED = 0.01
const SETTLED_DISTANCE = 0.5
const STIFFNESS = 0.55
const ZOOM_MS = 70
const ZOOM_SNAP = 0.002
const SAMPLE_MS = 80
const LATE_MS = 50
const FASTEST = 3
const SLOWEST = 0.3

/** Position in pixels, velocity in pixels per millisecond. */
export interface AxisMotion {
  pos: number
  vel: number
}

/** Computes a frame of a thrown map: it slows down, and springs back if it is past an edge. */
export function stepInertialAxis(
  { pos, vel }: AxisMotion,
  { min, max }: Range,
  elapsed: number,
): AxisMotion & { settled: boolean } {
  if (pos >= min && pos <= max) {
    const factor = Math.exp(-elapsed / DECAY_MS)
    // The distance covered while the speed decays exponentially: at 1 pixel per ms, a glide would
    // end 160 pixels further on.
    const next = pos + vel * DECAY_MS * (1 - factor)
    const speed = vel * factor
    const settled = next >= min && next <= max && Math.abs(speed) < SETTLED_SPEED
    return { pos: next, vel: settled ? 0 : speed, settled }
  }
  const edge = pos < min ? min : max
  const away = pos - edge
  // Critically damped spring: it returns quickly without oscillating around the edge.
  const pull = vel + SPRING * away
  const factor = Math.exp(-SPRING * elapsed)
  const left = (away + pull * elapsed) * factor
  const speed = (vel - SPRING * pull * elapsed) * factor
  return Math.abs(left) < SETTLED_DISTANCE && Math.abs(speed) < SETTLED_SPEED
    ? { pos: edge, vel: 0, settled: true }
    : { pos: edge + left, vel: speed, settled: false }
}

/** Position after dragging past the edge, with increasing resistance. */
export function dragWithRubberBand(drawn: number, by: number, range: Range, length: number): number {
  const size = Math.max(1, length)
  const edge = clamp(drawn, range)
  const share = Math.min(Math.abs(drawn - edge) / size, 0.999)
  // Undoes the resistance applied in the last line, to get the real pull behind the drawn
  // position. The cap of 0.999 on `share` keeps the division finite.
  const pulled = (size / STIFFNESS) * (1 / (1 - share) - 1)
  const raw = edge + Math.sign(drawn - edge) * pulled + by
  const limit = clamp(raw, range)
  const over = Math.abs(raw - limit)
  return limit + Math.sign(raw - limit) * size * (1 - 1 / ((STIFFNESS * over) / size + 1))
}

export function approachScale(scale: number, target: number, elapsed: number): number {
  // Interpolating logarithms treats doubling and halving alike. Both scales must be above 0.
  const next = Math.log(scale) + (Math.log(target) - Math.log(scale)) * (1 - Math.exp(-elapsed / ZOOM_MS))
  // The exponential approach alone would never arrive, so it snaps to the target within about 0.2
  // percent.
  return Math.abs(Math.log(target) - next) < ZOOM_SNAP ? target : Math.exp(next)
}

export interface VelocityTracker {
  reset: () => void
  add: (time: number, at: Point) => void
  velocity: (time: number) => Point
}
export function createVelocityTracker(): VelocityTracker {
  let samples: (Point & { time: number })[] = []
  return {
    reset: () => (samples = []),
    add(time, { x, y }) {
      samples = [...samples.filter(sample => time - sample.time <= SAMPLE_MS + LATE_MS), { time, x, y }]
    },
    velocity(time) {
      const recent = samples.filter(sample => time - sample.time <= SAMPLE_MS)
      const [first, last] = [recent[0], recent.at(-1)]
      const still = { x: 0, y: 0 }
      // A single sample, or several of the same time, would divide by zero. A pointer that rested
      // for over 50 ms before its release throws nothing.
      if (!first || !last || last.time <= first.time || time - last.time > LATE_MS) return still
      const speed = (from: number, to: number) =>
        clamp((to - from) / (last.time - first.time), { min: -FASTEST, max: FASTEST })
      const found = { x: speed(first.x, last.x), y: speed(first.y, last.y) }
      return Math.hypot(found.x, found.y) < SLOWEST ? still : found
    },
  }
}
