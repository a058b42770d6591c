/*
 * Checks how the pinned column's width and its `fits` flag follow from the window, the rail, the
 * explorer and the stored width.
 */
import { expect, test } from 'vitest'
import { fitPinnedRail, type PinnedRailRoom } from './pinned-rail-fit.ts'

const room: PinnedRailRoom = {
  shellPx: 1200,
  railPx: 56,
  explorerShare: 0.25,
  storedPx: undefined,
  narrowBehavior: 'autoHide',
}
// The first row has 1200 - 56 = 1144 beside the rail, less a quarter for the explorer: 858. A
// column of 360 leaves 498, above the 480 the workspace needs; 400 leaves 458.
test.each<[string, Partial<PinnedRailRoom>, { widthPx: number; fits: boolean }]>([
  ['fits beside the workspace', {}, { widthPx: 360, fits: true }],
  ['does not fit if the workspace gets too narrow', { storedPx: 400 }, { widthPx: 400, fits: false }],
  ['may squeeze the workspace', { storedPx: 400, narrowBehavior: 'squeeze' }, { widthPx: 400, fits: true }],
  ['takes at most half the window', { shellPx: 2000, storedPx: 1500 }, { widthPx: 1000, fits: false }],
  ['has a minimum width', { storedPx: 40 }, { widthPx: 260, fits: true }],
  ['is shown before the window is measured', { shellPx: 0 }, { widthPx: 360, fits: true }],
])('the pinned column %s', (_, given, expected) => {
  expect(fitPinnedRail({ ...room, ...given })).toMatchObject(expected)
})
