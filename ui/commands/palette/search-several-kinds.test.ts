/*
 * Searches one mixed list of workspace, automation and thread items and checks which label comes
 * first. The first two kinds are built from a store on a fake backend, while the threads are
 * written by hand. Each query runs over the same list, so an item of one kind has to win against
 * those of the others.
 */
import { newAutomation } from '@shared/automations/new-automation.ts'
import { createBrowserBinding } from '@shared/workspace/pane-binding-factories.ts'
import { expect, test } from 'vitest'
import { FakeBackend } from '@/store/app/fake-adapter.ts'
import type { CommandPaletteItem, PaletteSource } from './palette-item.ts'
import { searchPaletteItems } from './search-ranking.ts'
import { buildAutomationItems } from './providers/automations.ts'
import { buildWorkspaceItems } from './providers/workspaces.ts'

test('a description finds its item, and "disable" finds no "Duplicate"', async () => {
  const backend = new FakeBackend()
  backend.addProject('/shop')
  backend.stored.data.automations = [
    newAutomation('id:/shop', 'Nightly'),
    newAutomation('id:/shop', 'Test before I go home'),
  ]
  const store = await backend.openPage()
  await store.init()
  for (const url of ['docs', 'web'])
    await store.openPane({ binding: createBrowserBinding(url), placement: { mode: 'activeTab' } })
  const source: PaletteSource = { store, kbds: () => [] }
  // These compete with the workspace for "2 panes": "20" begins with 2, and the context holds
  // "pane", one letter short of "panes".
  const threads = ['Web 20 60', 'Write docs for 2 shops'].map((label): CommandPaletteItem => ({
    id: label,
    kind: 'ai',
    label,
    search: { fields: { context: 'thread pane' } },
  }))
  const items = [...buildWorkspaceItems(source), ...buildAutomationItems(source), ...threads]
  const find = (query: string) => searchPaletteItems(items, query).map(({ item }) => item.label)
  expect(find('2 panes')[0]).toBe('2 panes')
  expect(find('docs 2')[0]).toBe('Write docs for 2 shops')
  // The whole list is compared, since even a low-ranked loose match would be wrong here.
  expect(find('disable')).toEqual([])
  expect(find('clone')[0]).toBe('Duplicate Nightly')
  // Typing only the name must open the automation, not run it.
  expect(find('test before')[0]).toBe('Test before I go home')
  // The label holds neither typed word, so the item must be found by its other search texts.
  expect(find('run test')[0]).toBe('Manual trigger')
})
