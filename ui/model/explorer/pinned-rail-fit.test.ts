import { expect, test } from 'vitest'
import { fitPinnedRail, type PinnedRailRoom } from './pinned-rail-fit.ts'

const room: PinnedRailRoom = {
  shellPx: 1200,
  railPx: 56,
  explorerShare: 0.25,
  storedPx: undefined,
  narrowBehavior: 'autoHide',
}
test.each<[string, Partial<PinnedRailRoom>, { widthPx: number; fits: boolean }]>([
  ['leaves the workspace enough', {}, { widthPx: 360, fits: true }],
  ['would leave too little', { storedPx: 400 }, { widthPx: 400, fits: false }],
  ['squeezes the workspace', { storedPx: 400, narrowBehavior: 'squeeze' }, { widthPx: 400, fits: true }],
  ['is no wider than half the window', { shellPx: 2000, storedPx: 1500 }, { widthPx: 1000, fits: false }],
  ['is never too narrow', { storedPx: 40 }, { widthPx: 260, fits: true }],
  ['is there before the window is measured', { shellPx: 0 }, { widthPx: 360, fits: true }],
])('the shelf %s', (_, given, expected) => {
  expect(fitPinnedRail({ ...room, ...given })).toMatchObject(expected)
})
