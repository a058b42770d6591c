import { expect, it } from 'vitest'
import { takeWordBack } from './word-key.ts'

it.each([
  ['Round the prices', 16, 'prices'],
  ['Round the ', 10, 'the '],
  ['Round the prices', 9, 'the'],
  ['Round', 0, null],
])('in “%s” with the cursor at %i, the key deletes “%s”', (text, at, word) => {
  document.body.innerHTML = '<textarea></textarea>'
  const field = document.querySelector('textarea')!
  field.value = text
  field.setSelectionRange(at, at)
  let taken: string | null = null
  document.execCommand = () => {
    taken = text.slice(field.selectionStart, field.selectionEnd)
    return true
  }
  field.addEventListener('keydown', takeWordBack)
  expect(field.dispatchEvent(new KeyboardEvent('keydown', { cancelable: true }))).toBe(false)
  expect(taken).toBe(word)
})
