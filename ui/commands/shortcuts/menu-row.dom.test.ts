import { expect, test } from 'vitest'
import { handKeyToRow, noteMenuRow, notePressedRow } from './menu-row.ts'

test('the keys that rename and delete a row are for the one that was pressed or whose menu was open, once, and never for text', () => {
  document.body.innerHTML =
    '<li role="treeitem" tabindex="-1"></li><textarea></textarea><button></button><p data-terminal-surface><input></p>'
  const row = document.querySelector('li')!
  let isKnown = true
  document.addEventListener('keydown', event => isKnown && event.stopPropagation(), { capture: true })
  row.addEventListener('contextmenu', noteMenuRow)
  row.addEventListener('click', notePressedRow)
  const bindings = { renameExplorerRow: 'F2', deleteExplorerRow: 'Delete' }
  const press = (key: string) => {
    const event = new KeyboardEvent('keydown', { key, code: key, bubbles: true, cancelable: true })
    Object.defineProperties(event, { isTrusted: { value: true }, target: { value: document.activeElement } })
    return handKeyToRow(event, bindings)
  }
  const turnTo = (how: 'contextmenu' | 'click', then: 'textarea' | 'button' | 'input') => {
    row.dispatchEvent(new Event(how, { bubbles: true }))
    document.querySelector(then)!.focus()
  }
  turnTo('contextmenu', 'textarea')
  expect([press('Delete'), press('F2')]).toEqual([false, false])
  turnTo('contextmenu', 'textarea')
  expect([press('F2'), document.activeElement]).toEqual([true, row])
  expect(press('F2')).toBe(false)

  turnTo('click', 'input')
  expect(press('F2')).toBe(false)
  turnTo('click', 'textarea')
  expect(press('F2')).toBe(true)
  turnTo('click', 'button')
  expect([press('ArrowDown'), press('F2')]).toEqual([false, false])
  turnTo('click', 'button')
  expect([press('Delete'), document.activeElement]).toEqual([true, row])
  isKnown = false
  turnTo('click', 'button')
  expect([press('F2'), document.activeElement]).toEqual([false, document.querySelector('button')])
})
