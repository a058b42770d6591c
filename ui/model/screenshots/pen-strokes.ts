import type { Point } from './annotation-document.ts'

/** Reduces jitter: each point moves only part of the way to the new position. */
export function createPointSmoother(factor: number): (point: Point) => Point {
  const part = Math.min(1, Math.max(0.05, factor))
  let last: Point | null = null
  return ({ x, y }) => {
    last = last ? { x: part * x + (1 - part) * last.x, y: part * y + (1 - part) * last.y } : { x, y }
    return last
  }
}

/** Drops points that are close to the line between kept points (Ramer–Douglas–Peucker algorithm). */
export function simplifyPenPoints(points: readonly Point[], tolerance: number): Point[] {
  if (points.length < 3) return [...points]
  const kept = new Set([0, points.length - 1])
  // Iterative, because recursion could overflow the call stack for a long stroke.
  const runs: [number, number][] = [[0, points.length - 1]]
  for (let run = runs.pop(); run; run = runs.pop()) {
    const [first, last] = run
    const from = points[first]!
    const [dx, dy] = [points[last]!.x - from.x, points[last]!.y - from.y]
    const length = Math.hypot(dx, dy)
    let [farthest, most] = [-1, tolerance]
    for (let index = first + 1; index < last; index++) {
      const { x, y } = points[index]!
      const away = length
        ? Math.abs(dy * (x - from.x) - dx * (y - from.y)) / length
        : Math.hypot(x - from.x, y - from.y)
      if (away > most) [farthest, most] = [index, away]
    }
    if (farthest < 0) continue
    kept.add(farthest)
    runs.push([first, farthest], [farthest, last])
  }
  return points.filter((_, index) => kept.has(index))
}

export type PathCommand = { type: 'move' | 'line'; to: Point } | { type: 'quad'; control: Point; to: Point }
/** A curve through the midpoints between neighbouring points. */
export function penPathCommands(points: readonly Point[]): PathCommand[] {
  if (points.length < 2) return []
  const inner = points.slice(1, -1).map((control, index): PathCommand => {
    const next = points[index + 2]!
    return { type: 'quad', control, to: { x: (control.x + next.x) / 2, y: (control.y + next.y) / 2 } }
  })
  return [{ type: 'move', to: points[0]! }, ...inner, { type: 'line', to: points.at(-1)! }]
}
