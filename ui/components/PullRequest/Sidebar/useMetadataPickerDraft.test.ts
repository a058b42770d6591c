import { expect, test, vi } from 'vitest'
import { useMetadataPickerDraft } from './useMetadataPickerDraft.ts'

test.each([
  ['nothing chosen', ['a', 'b'], ['b', 'a'], undefined],
  ['one taken away', ['a', 'b'], ['b'], ['b']],
  ['one added while somebody else added another', ['a', 'b', 'c'], ['a', 'b', 'd'], ['a', 'b', 'c', 'd']],
  ['one taken away that somebody else took away', ['b'], ['b'], undefined],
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
  toggle(false)
  expect(onCommit.mock.calls).toEqual(sent ? [[sent]] : [])

  // Who leaves the list by Escape sends nothing.
  toggle(true)
  update(['c'])
  cancel()
  toggle(false)
  expect(onCommit).toHaveBeenCalledTimes(sent ? 1 : 0)
})
