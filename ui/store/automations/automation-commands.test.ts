import { newAutomation } from '@shared/automations/new-automation.ts'
import type { Automation } from '@shared/automations/records.ts'
import { beforeEach, expect, it, vi } from 'vitest'
import { shallowRef } from 'vue'
import { FakeBackend } from '../app/fake-adapter.ts'
import type { Velmora } from '../store-slices.ts'

const toasts = shallowRef<unknown[]>([])
vi.mock('@/platform/toast-queue.ts', () => ({
  useToastQueue: () => ({ toasts, add: (toast: unknown) => (toasts.value = [toast]) }),
}))
let backend: FakeBackend
let store: Velmora
let stored: Automation
const shown = () => store.state.data.automations.map(({ enabled, name }) => [name, enabled])
beforeEach(async () => {
  backend = new FakeBackend()
  backend.addProject('/shop')
  stored = newAutomation('id:/shop', 'Nightly')
  backend.stored.data.automations = [stored]
  store = await backend.openPage()
  await store.init()
})

it('shows a change at once, and undoes it when saving fails', async () => {
  let refuse = (_error: Error) => {}
  backend.answers.set_automation_enabled = () => new Promise((_, reject) => (refuse = reject))
  const ended = store.setAutomationEnabled(stored.id, false)
  expect(shown()).toEqual([['Nightly', false]])
  await new Promise(done => setTimeout(done))
  refuse(new Error('The disk is full.'))
  await ended
  expect(shown()).toEqual([['Nightly', true]])
  expect(store.state.error).toBe('The disk is full.')
})

it('says that a disabled automation still runs, and ends it if the person wants that', async () => {
  Object.assign(backend.answers, {
    set_automation_enabled: () => backend.stored.data,
    cancel_automation_execution: () => null,
  })
  await store.setAutomationEnabled(stored.id, false)
  expect(toasts.value).toEqual([])
  backend.emit('automation:execution:started', { executionId: 'going', automationId: stored.id })
  backend.emit('automation:execution:started', { executionId: 'other', automationId: 'other' })
  await store.setAutomationEnabled(stored.id, true)
  expect(toasts.value).toEqual([])
  await store.setAutomationEnabled(stored.id, false)
  const [{ actions, title }] = toasts.value as [{ actions: { onClick: () => void }[]; title: string }]
  expect(title).toBe('“Nightly” still runs')
  expect(backend.countCalls('cancel_automation_execution')).toBe(0)
  actions[0]!.onClick()
  const stops = () => backend.calls.filter(([command]) => command === 'cancel_automation_execution')
  await expect.poll(stops).toEqual([[expect.anything(), { executionId: 'going' }]])
})

it('a pressed notification opens the run that it is about', async () => {
  const { getPaneRevealRequests } = await import('../workspace/panes/pane-reveal.ts')
  backend.pressNotification({ automationId: stored.id, executionId: 'failed' })
  const requests = getPaneRevealRequests(store.state)
  await expect.poll(() => [...requests.values()]).toMatchObject([{ target: 'run:failed' }])
  const [paneId] = [...requests.keys()]
  expect(store.getPaneBinding(paneId!)).toMatchObject({ kind: 'automation', automationId: stored.id })
})

it('keeps changes made while the backend is down, and saves them once it is back', async () => {
  Object.assign(backend.answers, {
    rename_automation: ({ name }: { name: string }) => {
      backend.stored.data.automations = [{ ...stored, name }]
      return backend.stored.data
    },
    set_automation_enabled: ({ enabled }: { enabled: boolean }) => {
      backend.stored.data.automations = backend.stored.data.automations.map(one => ({ ...one, enabled }))
      return backend.stored.data
    },
  })
  backend.report('restarting')
  await store.renameAutomation(stored.id, ' Hourly ')
  await store.setAutomationEnabled(stored.id, false)
  expect(shown()).toEqual([['Hourly', false]])
  backend.report('ready', 2)
  await expect.poll(() => backend.stored.data.automations).toMatchObject([{ name: 'Hourly', enabled: false }])
  expect(shown()).toEqual([['Hourly', false]])
  expect(store.state.error).toBe('')
})

it('a reply to one change doesn’t undo the next one, which isn’t saved yet', async () => {
  backend.answers.rename_automation = () => backend.stored.data
  backend.answers.set_automation_enabled = () => backend.stored.data
  const release = backend.hold('set_automation_enabled')
  const renamed = store.renameAutomation(stored.id, 'Nightly')
  const disabled = store.setAutomationEnabled(stored.id, false)
  await renamed
  expect(shown()).toEqual([['Nightly', false]])
  release()
  await disabled
  expect(shown()).toEqual([['Nightly', true]])
})

it('closes the pane of a new automation that couldn’t be saved', async () => {
  const before = store.state.tabs.length
  backend.answers.add_automation = () => {
    throw new Error('The disk is full.')
  }
  expect(await store.createAutomation('id:/shop')).toBe(null)
  expect([store.state.tabs.length, store.state.error]).toEqual([before, 'The disk is full.'])
  expect(shown()).toEqual([['Nightly', true]])
})

it('counts runs that started or ended while the list of runs was loading', async () => {
  backend.answers.get_automation_debug_run = () => null
  backend.answers.list_running_automation_executions = () => [
    { executionId: 'old', automationId: stored.id },
    { executionId: 'going', automationId: stored.id },
  ]
  const release = backend.hold('list_running_automation_executions')
  backend.report('restarting')
  backend.report('ready', 2)
  await expect.poll(() => backend.countCalls('list_running_automation_executions')).toBe(2)
  backend.emit('automation:execution:started', { executionId: 'new', automationId: stored.id })
  backend.emit('automation:execution:finished', { executionId: 'old' })
  release()
  await expect.poll(() => store.countRunningAutomationRuns(stored.id)).toBe(2)
  const { setConfirmationPresenter } = await import('../app/confirmation.ts')
  const questions: string[] = []
  setConfirmationPresenter(({ title }) => Promise.resolve(questions.push(title) === 0))
  await store.deleteAutomation(stored.id)
  expect(await store.fireAutomationTrigger(stored.id, 'start')).toBe(false)
  expect(questions).toEqual(['Delete “Nightly”?', '“Nightly” still runs'])
  expect(backend.countCalls('delete_automation') + backend.countCalls('fire_automation_trigger')).toBe(0)
})

it('the tab of a deleted automation stays until undo is no longer possible', async () => {
  backend.answers.delete_automation = () => backend.stored.data
  const tab = (await store.openAutomationPaneInDedicatedTab(stored.id))!.tabId
  const isOpen = () => store.state.tabs.some(({ id }) => id === tab)
  await store.deleteAutomation(stored.id, { strict: true })
  expect(isOpen()).toBe(true)
  toasts.value = []
  await expect.poll(isOpen).toBe(false)
})
