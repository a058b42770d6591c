/*
 * Checks that a commit asked for during staging waits, uses the text of the moment it was asked
 * for, and gives that text back if its scope ends first. The two halves share one scope and
 * message, so the second starts with what the first left in the field.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { effectScope, nextTick, ref } from 'vue'
import { withoutSent } from '@/model/app/texts/unsent-text.ts'
import { useCommitInTurn } from './useCommitInTurn.ts'

const scope = effectScope()
afterEach(() => scope.stop())

test('a commit waits for the files that are being staged, and takes nothing that is typed on meanwhile', async () => {
  const [message, isStaging] = [ref('Stamps'), ref(true)]
  const commit = vi.fn((_text: string) => Promise.resolve(true))
  const { commitWhenFree } = scope.run(() =>
    useCommitInTurn({
      place: () => '/shop',
      message,
      send() {
        const sent = message.value
        message.value = ''
        // A failed commit puts its text before whatever was typed since.
        return isDone => (message.value = isDone ? message.value : `${sent}\n\n${message.value}`)
      },
      isWritten: () => false,
      isChanging: () => isStaging.value,
      catchUp: () => Promise.resolve(),
      canCommit: () => true,
      commit,
    }),
  )!
  const committing = commitWhenFree()
  await nextTick()
  // The call has already emptied the field, so this starts the next message.
  message.value += 'Discount'
  expect(commit).not.toHaveBeenCalled()
  isStaging.value = false
  expect(await committing).toBe(true)
  expect(commit.mock.calls[0]![0]).toBe('Stamps')
  expect(message.value).toBe('Discount')

  // Who has left can't have it done, but finds it again.
  isStaging.value = true
  const left = commitWhenFree()
  await nextTick()
  scope.stop()
  expect(await left).toBe(false)
  // The returned text comes back as `Discount` with two line breaks after it, hence the comparison
  // through `withoutSent`.
  expect(withoutSent(message.value, 'Discount')).toBe('')
})
