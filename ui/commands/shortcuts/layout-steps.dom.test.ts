import { expect, test, vi } from 'vitest'
import { FakeBackend } from '@/store/app/fake-adapter.ts'
import { takeLayoutStep } from './layout-steps.ts'

const told: string[] = []
vi.mock('@/platform/toast-queue.ts', async () => {
  const { ref } = await import('vue')
  const add = ({ title }: { title: string }) => ({ id: told.push(title) })
  return { useToastQueue: () => ({ toasts: ref([]), add, remove: () => {} }) }
})

test('undoing a layout change names the pane that it closes', async () => {
  const backend = new FakeBackend()
  backend.addProject('/shop')
  const store = await backend.openPage()
  await store.init()
  await store.openTaskBoardPane('id:/shop')
  const paneId = store.activePaneId.value!
  const title = store.getPaneTitle(paneId)
  for (const step of ['undo', 'redo', 'undo'] as const) await takeLayoutStep(store, step)
  expect(store.getPaneBinding(paneId)).toBeNull()
  expect(told).toEqual([`Closed “${title}”`, `Closed “${title}”`])
})
