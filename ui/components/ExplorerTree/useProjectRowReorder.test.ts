/*
 * Checks where `findProjectPlace` puts a dragged project, for pointer positions on and below one
 * fixed list of rows.
 */
import { expect, test } from 'vitest'
import { findProjectPlace } from './useProjectRowReorder.ts'

const rows = [
  { depth: 0, item: { projectId: 'shop' } },
  { depth: 1, item: { projectId: 'shop' } },
  { depth: 0, item: { projectId: 'api' } },
  { depth: 1, item: { projectId: 'api' } },
  { depth: 0, item: { projectId: null } },
]

// Index 4 is a top-level row without a project, so even its upper half means "after api". Index 5
// lies past the last row and also resolves to `api`.
test.each([
  ['on the upper half of a project', 'api', 0, 0.4, 'before shop'],
  ['on its lower half', 'api', 0, 0.6, 'after shop'],
  ['on what lies in it', 'api', 1, 0.1, 'after shop'],
  ['on what lies in the dragged project', 'api', 3, 0.1, null],
  ['on what belongs to no project', 'shop', 4, 0.1, 'after api'],
  ['below everything', 'shop', 5, 0, 'after api'],
  ['below everything, already last', 'api', 5, 0, null],
])('a project dropped %s', (_, draggedId, index, share, expected) => {
  const place = findProjectPlace(rows, { index, share }, draggedId)
  expect(place && `${place.position} ${place.projectId}`).toBe(expected)
})
