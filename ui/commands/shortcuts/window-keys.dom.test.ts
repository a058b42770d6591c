import { expect, test } from 'vitest'
import { hearSpareKeys, setShortcutHandler, takeKeys, watchKeys } from './window-keys.ts'

test('a key goes to the newest taker, then to shortcuts, to its field, and to listeners for unused keys', () => {
  document.body.innerHTML = '<input />'
  const field = document.querySelector('input')!
  let heard: string[] = []
  const isKey = (name: string, key: string) => (event: KeyboardEvent) => {
    heard.push(name)
    return event.key === key
  }
  watchKeys(isKey('tooltip', ''))
  setShortcutHandler(isKey('shortcuts', 'F1'))
  takeKeys(isKey('menu', 'F2'))
  const stopDrag = takeKeys(isKey('drag', 'Escape'))
  field.addEventListener('keydown', event => event.key === 'a' && event.preventDefault())
  field.addEventListener('keydown', isKey('field', ''))
  hearSpareKeys(isKey('page', ''))
  hearSpareKeys(event => isKey('card', '')(event) || event.preventDefault())
  const press = (key: string) => {
    heard = []
    field.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
    return heard.join(' ')
  }
  expect(press('Escape')).toBe('tooltip drag')
  stopDrag()
  expect(press('F2')).toBe('tooltip menu')
  expect(press('F1')).toBe('tooltip menu shortcuts')
  expect(press('a')).toBe('tooltip menu shortcuts field')
  expect(press('b')).toBe('tooltip menu shortcuts field card')
})
