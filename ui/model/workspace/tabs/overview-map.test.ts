/*
 * Checks the geometry of the tab overview together with its motion: tile layout, zooming about a
 * point, throwing and dragging, and the transform from a tile to the pane area. Motion is run with
 * fixed time steps, so no clock or screen is involved.
 */
import { expect, test } from 'vitest'
import { cameraAt, fitOverviewTiles, gridPointAt, mappingTransform } from './overview-map.ts'
import {
  approachScale,
  createVelocityTracker,
  dragWithRubberBand,
  stepInertialAxis,
} from './overview-motion.ts'

const metrics = { tileWidth: 640, tileAspect: 0.625, headerHeight: 28, gap: 24 }

test('tiles are arranged as large as possible, and a short row is centred', () => {
  const fit = (count: number, width: number, height: number) =>
    fitOverviewTiles(
      Array.from({ length: count }, (_, index) => `${index}`),
      { metrics, viewport: { width, height }, padding: 48 },
    )
  expect(fit(0, 1600, 1000)).toEqual({ tiles: [], columns: 0, rows: 0 })
  // Three columns allow a scale of (1600 - 96 - 48) / 1920, about 0.76, against 0.64 for two
  // columns and 0.44 for five. The second row has two tiles, so it begins at (3 - 2) / 2 = 0.5.
  const five = fit(5, 1600, 1000)
  expect([five.columns, five.rows]).toEqual([3, 2])
  expect(five.tiles.map(({ row, cellX }) => [row, cellX])).toEqual([
    [0, 0],
    [0, 1],
    [0, 2],
    [1, 0.5],
    [1, 1.5],
  ])
  expect(fit(3, 4000, 500)).toMatchObject({ columns: 3, rows: 1 })
  expect(fit(3, 500, 4000)).toMatchObject({ columns: 1, rows: 3 })
})

test('the point under the pointer stays in place while zooming', () => {
  const at = { x: 300, y: 200 }
  let camera = { x: 12, y: -40, scale: 0.5 }
  // Taken once, before the loop. Headers and gaps don't scale, so the anchor has to be held in
  // grid cells.
  const grid = gridPointAt(metrics, camera, at)
  for (let frame = 0; frame < 60 && camera.scale !== 2; frame++)
    camera = cameraAt(metrics, grid, at, approachScale(camera.scale, 2, 16))
  expect(camera.scale).toBe(2)
  const after = gridPointAt(metrics, camera, at)
  expect([after.x, after.y]).toEqual([expect.closeTo(grid.x), expect.closeTo(grid.y)])
})

test('a thrown map slows down, and springs back to its edge without overshooting', () => {
  const range = { min: -100, max: 0 }
  let axis = { pos: 80, vel: 0, settled: false }
  for (let frame = 0; frame < 200 && !axis.settled; frame++) {
    axis = stepInertialAxis(axis, range, 16)
    expect(axis.pos).toBeGreaterThanOrEqual(0)
  }
  expect(axis).toEqual({ pos: 0, vel: 0, settled: true })

  // The first pull moves the map by about 51 pixels, the second by only about 45 more.
  const [first, second] = [
    dragWithRubberBand(0, 100, range, 800),
    dragWithRubberBand(dragWithRubberBand(0, 100, range, 800), 100, range, 800),
  ]
  expect(second).toBeGreaterThan(first)
  expect(second - first).toBeLessThan(first)
})

test('the map is only thrown if the pointer moves when it is released', () => {
  const tracker = createVelocityTracker()
  for (const time of [0, 10, 20]) tracker.add(time, { x: time * 9, y: 0 })
  // 180 pixels in 20 ms are 9 per ms, capped at 3. At 80, the last sample is 60 ms old, too old
  // for a throw.
  expect(tracker.velocity(25)).toEqual({ x: 3, y: 0 })
  expect(tracker.velocity(80)).toEqual({ x: 0, y: 0 })
})

test('mappingTransform scales a tile to the area of the panes', () => {
  const tile = { left: 100, top: 50, width: 200, height: 100 }
  const panel = { left: 400, top: 80, width: 800, height: 400 }
  // The ratio is 800 / 200 = 4, which gives y = 80 - 50 * 4 = -120.
  expect(mappingTransform(tile, panel, { left: 0, top: 0 })).toBe('translate(0px, -120px) scale(4)')
  expect(mappingTransform({ ...tile, width: 0 }, panel, { left: 0, top: 0 })).toBeNull()
})
