import { expect, it } from 'vitest'
import { notePressOn, takesWordBack } from './word-key.ts'

it('who takes a prompt back word by word closes nothing with a press too many, but does with a later one', () => {
  document.body.innerHTML = '<div data-takes-words-back><p>two words</p></div><textarea>others</textarea>'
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
  expect(pressAt(5900)).toBe(true)
  expect(pressAt(6100)).toBe(false)
  expect(pressAt(6200, document.querySelector('textarea')!)).toBe(false)

  words.textContent = 'half a draft'
  document.body.insertAdjacentHTML('beforeend', '<i data-workspace-tab-id="one"></i>')
  notePressOn(document.querySelector('i'))
  expect(pressAt(9000)).toBe(false)
  notePressOn(prompt)
  expect(pressAt(9500)).toBe(true)
})
