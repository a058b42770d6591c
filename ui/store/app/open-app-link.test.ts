import { expect, test } from 'vitest'
import { FakeBackend } from './fake-adapter.ts'
import { openAppLink } from './open-app-link.ts'

test('a link to a project shows the tab last used for it, or else a terminal in its folder', async () => {
  const backend = new FakeBackend()
  backend.addProject('/shop')
  backend.addProject('/blog')
  const store = await backend.openPage()
  await store.init()
  const open = (projectId: string) => openAppLink(store, { kind: 'project', projectId })
  const shown = () => store.getProjectForBinding(store.getPaneBinding(store.activePaneId.value!))?.id

  await open('id:/shop')
  expect(shown()).toBe('id:/shop')
  await open('id:/blog')
  expect(shown()).toBe('id:/blog')
  const tabs = store.state.tabs.length
  await open('id:/shop')
  await open('unknown')
  expect([shown(), store.state.tabs.length]).toEqual(['id:/shop', tabs])
})
