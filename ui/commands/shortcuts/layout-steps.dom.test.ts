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
