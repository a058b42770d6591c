import type { GitOperation } from '@shared/contract/git.ts'
import { nextTick, ref, shallowRef } from 'vue'
import { expect, test, vi } from 'vitest'
import { useMergeMessage } from './useMergeMessage.ts'

test("a message that was begun before a merge isn't taken for the merge's message", async () => {
  const message = ref('Notes for the we')
  const operation = shallowRef<GitOperation | null | undefined>(null)
  const isForMerge = useMergeMessage(
    message,
    () => '/shop',
    () => operation.value,
  )
  operation.value = { kind: 'merge', onto: 'origin/main', conflictedPaths: [] } as unknown as GitOperation
  await nextTick()
  expect(isForMerge.value).toBe(false)
  message.value = 'Merge the new prices'
  expect(isForMerge.value).toBe(true)
  // Simulates a new window, in which the repository isn't read yet.
  vi.resetModules()
  const { useMergeMessage: useAgain } = await import('./useMergeMessage.ts')
  const merge = operation.value
  operation.value = undefined
  const again = useAgain(
    message,
    () => '/shop',
    () => operation.value,
  )
  operation.value = merge
  await nextTick()
  expect(again.value).toBe(true)
  message.value = 'Notes for the we'
  expect(again.value).toBe(false)
})

test.each([
  ["Merge branch 'tax'", ''],
  ["Merge branch 'tax'\n\nNotes", 'Notes'],
  ["Merge branch 'tax' at last", "Merge branch 'tax' at last"],
])('aborting a merge removes the restored merge message, and nothing else: %s', async (written, left) => {
  const message = ref('')
  const merge = { kind: 'merge', onto: 'tax', conflictedPaths: [] } as GitOperation
  const operation = shallowRef<GitOperation | null | undefined>(merge)
  const { noteGivenBack } = await import('./useMergeMessage.ts')
  noteGivenBack('/till', "Merge branch 'tax'")
  vi.resetModules()
  const { useMergeMessage: useAgain } = await import('./useMergeMessage.ts')
  useAgain(
    message,
    () => '/till',
    () => operation.value,
  )
  message.value = written
  operation.value = undefined
  await nextTick()
  expect(message.value).toBe(written)
  operation.value = null
  await nextTick()
  expect(message.value).toBe(left)
})
