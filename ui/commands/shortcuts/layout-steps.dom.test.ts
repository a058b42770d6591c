import { worktreeEnvId } from '@shared/project-envs.ts'
import { expect, test, vi } from 'vitest'
import { FakeBackend } from '@/store/app/fake-adapter.ts'
import { noteWork, takeLayoutStep } from './layout-steps.ts'

const told: string[] = []
vi.mock('@/platform/toast-queue.ts', async () => {
  const { ref } = await import('vue')
  const add = ({ title, description }: { title: string; description?: string }) => {
    told.push(`${title}: ${description}`)
    return { id: told.length }
  }
  return { useToastQueue: () => ({ toasts: ref([]), add, remove: () => {} }) }
})

test('a step back names the pane in which somebody has worked since it was opened, before it closes that', async () => {
  const backend = new FakeBackend()
  backend.addProject('/shop')
  const store = await backend.openPage()
  await store.init()
  await store.openTaskBoardPane('id:/shop')
  const paneId = store.activePaneId.value!
  const isOpen = () => !!store.getPaneBinding(paneId)

  document.body.innerHTML = `<div data-pane-id="${paneId}"><button></button></div>`
  document.querySelector('button')!.addEventListener('click', noteWork)
  document.querySelector('button')!.click()
  await takeLayoutStep(store, 'undo')
  expect([isOpen(), told.length]).toEqual([true, 1])
  expect(told[0]).toContain(store.getPaneTitle(paneId))
  await takeLayoutStep(store, 'undo')
  expect(isOpen()).toBe(false)

  // Who only looked at it means the pane.
  await takeLayoutStep(store, 'redo')
  expect(isOpen()).toBe(true)
  await takeLayoutStep(store, 'undo')
  expect(isOpen()).toBe(false)
  await takeLayoutStep(store, 'redo')
  told.length = 0
  await takeLayoutStep(store, 'redo')
  expect(told).toEqual(['Nothing to redo here: undefined'])
})

test('a step back names the checkout to which it would turn the changes in which somebody works', async () => {
  const backend = new FakeBackend()
  const tree = { path: '/trees/fix', folder: '/trees/fix', branch: 'fix', dirty: false, prunable: false }
  const checkout = { branch: 'main', dirty: false, ahead: 0, behind: 0, rootPath: '/shop' }
  Object.assign(backend.answers, {
    get_git_status: () => checkout,
    get_git_repo_snapshot: () => ({ summary: checkout, recentCommits: [] }),
    list_git_worktrees: () => [tree],
  })
  backend.addProject('/shop')
  const store = await backend.openPage()
  await store.init()
  await store.refreshProjectEnvs('id:/shop')
  await store.openGitCommitPaneInDedicatedTab('id:/shop', '/shop', 'Changes')
  const { id: tabId } = store.activeTab.value!
  const paneId = store.activePaneId.value!
  const place = () => store.getPaneEnvLocation(tabId, paneId)!.rootPath
  store.setActiveEnv(tabId, 'id:/shop', worktreeEnvId('/trees/fix'))
  store.pinPaneEnv(tabId, paneId, 'local', { isKept: false })

  document.body.innerHTML = `<div data-pane-id="${paneId}"><button></button></div>`
  document.querySelector('button')!.addEventListener('click', noteWork)
  document.querySelector('button')!.click()
  told.length = 0
  await takeLayoutStep(store, 'undo')
  expect([place(), told.length]).toEqual(['/shop', 1])
  expect(told[0]).toContain('“fix”')
  await takeLayoutStep(store, 'undo')
  expect(place()).toBe('/trees/fix')
})
