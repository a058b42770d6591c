/*
 * Checks that the picker sends the merged selection once on closing, and nothing if the result
 * equals the current values or the choice was cancelled.
 */
import { expect, test, vi } from 'vitest'
import { useMetadataPickerDraft } from './useMetadataPickerDraft.ts'

// The columns are the values at closing, the person's choice and what is sent. The list always
// opens with a and b.
test.each([
  ['nothing changed', ['a', 'b'], ['b', 'a'], undefined],
  ['a value removed', ['a', 'b'], ['b'], ['b']],
  ['a value added while somebody else added another', ['a', 'b', 'c'], ['a', 'b', 'd'], ['a', 'b', 'c', 'd']],
  ['a value removed that somebody else has removed, too', ['b'], ['b'], undefined],
])('%s', (_, later, chosen, sent) => {
  let current = ['a', 'b']
  const onCommit = vi.fn()
  const { cancel, toggle, update } = useMetadataPickerDraft({
    current: () => current,
    onOpen: () => {},
    onCommit,
  })
  toggle(true)
  current = later
  update(chosen)
  toggle(false)
  // A repeated close must not send again.
  toggle(false)
  expect(onCommit.mock.calls).toEqual(sent ? [[sent]] : [])

  // Escape closes the list without applying the choice.
  toggle(true)
  update(['c'])
  cancel()
  toggle(false)
  expect(onCommit).toHaveBeenCalledTimes(sent ? 1 : 0)
})
