/*
 * Mounts the palette menu of a task page against a fake backend and checks the labels that the
 * command palette then offers. The backend's answers are set before the store starts, so that
 * loading the project's tasks and settings finds them. A task in human review must offer
 * "Approve", and unmounting the page must withdraw every entry.
 */
import type { Task } from '@shared/contract/task-records.ts'
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { defineComponent, h } from 'vue'
import { FakeBackend } from '@/store/app/fake-adapter.ts'

test('the command palette offers the next step of a task on its page', async () => {
  const backend = new FakeBackend()
  backend.addProject('/shop')
  backend.answers.list_task_statuses = () => [
    { id: 'check', label: 'Human review', role: 'humanReview' },
    { id: 'done', label: 'Done', role: 'done' },
  ]
  backend.answers.list_tasks = () => []
  backend.answers.list_task_summaries = () => ({ epoch: 1, revision: 1, tasks: [] })
  backend.answers.set_task_project_interest = () => null
  const [no, byHand, one] = [{ value: false }, { value: 'human' }, { value: 1 }]
  backend.answers.get_effective_project_task_settings = () => ({
    effective: {
      autoCompleteOnApproval: no,
      autoAcceptSlicePlans: no,
      sliceHumanReview: no,
      maxAgentsPerStep: one,
      maxReviewIterations: one,
      stepModes: { planning: byHand, implementation: byHand, review: byHand },
    },
    sizes: {},
  })
  const store = await backend.openPage()
  await store.init()
  await store.ensureProjectTasks('id:/shop')
  const { listOfferedMenus } = await import('@/commands/palette/offered-menus.ts')
  const { providePaneScope } = await import('@/components/Common/Panes/pane-scope.ts')
  const { TaskPageMenu } = await import('./TaskPageMenu.ts')
  const task = {
    id: 'a',
    number: 1,
    projectId: 'id:/shop',
    title: 'Plums',
    status: 'check',
    envId: null,
    facts: {},
    workflow: { state: 'idle', threads: {} },
  } as unknown as Task
  // `TaskPageMenu` requires a pane scope in its setup, so a wrapper component provides one around
  // it.
  const Page = defineComponent(() => {
    providePaneScope({ tabId: 't', paneId: 'p', active: true, host: { kind: 'workspace' } } as never)
    return () => h(TaskPageMenu, { task })
  })
  const page = mount(Page)
  const labels = () => listOfferedMenus().flatMap(({ items }) => items.flat().map(({ label }) => label))
  // The label may appear only after pending loads, so it is polled. The check after unmounting
  // doesn't poll, so the entries must be gone at once.
  await expect.poll(labels).toContain('Approve')
  page.unmount()
  expect(labels()).toEqual([])
})
