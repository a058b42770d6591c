/*
 * Checks against a fake backend how an automation target is named and opened when the automation
 * exists, is gone or was never specified.
 */
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { expect, test } from 'vitest'
import { FakeBackend } from '@/store/app/fake-adapter.ts'

test('the link of a monitor names its automation, and opens it unless it was deleted', async () => {
  const store = await new FakeBackend().openPage()
  await store.init()
  const { useMonitorTargetLinks } = await import('./useMonitorTargetLinks.ts')
  const { describe, open } = useMonitorTargetLinks()
  const watched = (automationId: string | null) => ({ kind: 'automation' as const, key: 'a', automationId })
  // The cast allows an automation with just the two fields that matter here.
  store.state.data.automations = [{ id: 'nightly', name: 'Nightly build' }] as never
  expect(describe(watched('nightly'))).toMatchObject({ title: 'Nightly build', openable: true })
  expect(await open(watched('nightly'))).toBe(true)
  // Collects the panes of all tabs, because the test doesn't depend on which tab the automation
  // opens in.
  const shown = store.state.tabs.flatMap(({ root }) => listLayoutPanes(root).map(({ binding }) => binding))
  expect(shown).toContainEqual(expect.objectContaining({ kind: 'automation', automationId: 'nightly' }))
  expect(describe(watched('gone'))).toMatchObject({ title: 'Automation', openable: false })
  expect(describe(watched(null)).title).toBe('Any automation')
  // An ID without an automation must give false instead of throwing.
  expect(await open(watched('gone'))).toBe(false)
})
