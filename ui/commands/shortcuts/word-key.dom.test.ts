import { expect, it } from 'vitest'
import { noteClosing, notePressOn, takesWordBack, takeWordBack } from './word-key.ts'

it('who takes a prompt back word by word closes nothing with presses too many, but does with a later one', () => {
  document.body.innerHTML = '<div data-takes-words-back><p>two words</p></div><textarea></textarea>'
  const [prompt, words] = [document.querySelector('div')!, document.querySelector('p')!]
  const pressAt = (timeStamp: number, target: Element = prompt) => {
    const press = {
      ctrlKey: true,
      altKey: false,
      metaKey: false,
      shiftKey: false,
      key: 'w',
      target,
      timeStamp,
    }
    return takesWordBack(press as unknown as KeyboardEvent)
  }
  expect(pressAt(5000)).toBe(true)
  words.textContent = ''
  expect(pressAt(7000)).toBe(true)
  expect(pressAt(9000)).toBe(true)
  expect(pressAt(11_600)).toBe(false)
  expect(pressAt(11_700, document.querySelector('textarea')!)).toBe(false)

  words.textContent = 'half a draft'
  document.body.insertAdjacentHTML('beforeend', '<i data-workspace-tab-id="one"></i>')
  notePressOn(document.querySelector('i'))
  expect(pressAt(13_000)).toBe(false)
  document.querySelector('i')!.remove()
  expect(pressAt(13_200)).toBe(true)
  notePressOn(prompt)
  expect(pressAt(13_500)).toBe(true)
  // Tab after tab was closed, and a draft came to the front.
  noteClosing()
  expect(pressAt(13_600)).toBe(false)
})

it.each([
  ['Round the prices', 16, 'prices'],
  ['Round the ', 10, 'the '],
  ['Round the prices', 9, 'the'],
  ['Round', 0, null],
])('in “%s”, from %i on, the key takes “%s” back', (text, at, word) => {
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
