/*
 * Checks that `inert` follows both the cover and the element at once: nothing is awaited between a
 * change and its expectation.
 */
import { expect, test } from 'vitest'
import { coverWorkspace, workspaceArea } from './workspace-area.ts'

test('the workspace is inert behind a full page, even if it is rendered again meanwhile', () => {
  const [before, now] = [document.createElement('section'), document.createElement('section')]
  workspaceArea.value = before
  const uncover = coverWorkspace()
  workspaceArea.value = now
  expect([before.inert, now.inert]).toEqual([true, true])
  uncover()
  expect(now.inert).toBe(false)
})
