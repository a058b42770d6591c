/*
 * Checks the two ways into app links: `handleAppLinkUrl` with a raw URL, and `openAppLink` with a
 * link that is already parsed. Both tests run the store on a `FakeBackend`, then read the active
 * space, the error text or the panes in the tabs' layouts.
 */
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { expect, test } from 'vitest'
import { FakeBackend } from './fake-adapter.ts'

test('a link to a project opens its space, and one to a missing project says so', async () => {
  const backend = new FakeBackend()
  const store = await backend.openPage()
  await store.init()
  const { handleAppLinkUrl } = await import('../open-link.ts')
  backend.setProjects([{ id: 'shop', name: 'Shop', path: '/shop', scriptGroups: [] }])
  await store.refreshFromBackend()
  expect(await handleAppLinkUrl('orvo://project/shop')).toBe(true)
  expect(store.activeSpace.value).toBe('shop')
  expect(store.state.error).toBe('')
  // The result tells whether the URL was understood as a link, not whether its target exists. The
  // missing project shows only in the error text, and the space stays as it was.
  expect(await handleAppLinkUrl('orvo://project/gone')).toBe(true)
  expect(store.state.error).toBe('The project that this link leads to doesn’t exist here.')
  expect(store.activeSpace.value).toBe('shop')
  // A trailing slash is enough for the URL not to count as a link.
  expect(await handleAppLinkUrl('orvo://project/shop/')).toBe(false)
})

test('a link to a task opens it, even if the tasks of its project are not loaded', async () => {
  const backend = new FakeBackend()
  backend.addProject('/shop')
  const task = { id: 'b', number: 12, projectId: 'id:/shop', title: 'Sell pears', status: 'backlog', rank: 1 }
  Object.assign(backend.answers, {
    list_task_statuses: () => [{ id: 'backlog', label: 'Backlog', role: 'backlog' }],
    list_tasks: () => [{ ...task, id: 'a', number: 1 }, task],
  })
  const store = await backend.openPage()
  await store.init()
  const { openAppLink } = await import('./open-app-link.ts')
  const shown = () =>
    store.state.tabs.flatMap(({ root }) => listLayoutPanes(root).map(({ binding }) => binding))
  // Number 13 is in neither of the two listed tasks, so no task pane may appear. Number 12 then
  // has to be matched to the id "b", because panes refer to tasks by id.
  await openAppLink(store, { kind: 'task', projectId: 'id:/shop', number: 13 })
  expect(shown()).not.toContainEqual(expect.objectContaining({ kind: 'task' }))
  await openAppLink(store, { kind: 'task', projectId: 'id:/shop', number: 12 })
  expect(shown()).toContainEqual(expect.objectContaining({ kind: 'task', taskId: 'b' }))
})
