import { expect, test, vi } from 'vitest'
import { handKeyToMenuRow, noteMenuRow } from './menu-row.ts'

test('the keys that a row’s menu has named are for that row, once, and never for text', () => {
  document.body.innerHTML = '<li role="treeitem" tabindex="-1"></li><textarea></textarea>'
  const row = document.querySelector('li')!
  const heard = vi.fn<(event: KeyboardEvent) => void>()
  row.addEventListener('keydown', heard)
  row.addEventListener('contextmenu', noteMenuRow)
  const bindings = { renameExplorerRow: 'F2', deleteExplorerRow: 'Delete' }
  const press = (key: string) => {
    const event = new KeyboardEvent('keydown', { key, code: key, bubbles: true, cancelable: true })
    Object.defineProperties(event, { isTrusted: { value: true }, target: { value: document.activeElement } })
    return handKeyToMenuRow(event, bindings)
  }
  const openMenu = () => {
    row.dispatchEvent(new Event('contextmenu', { bubbles: true }))
    document.querySelector('textarea')!.focus()
  }
  openMenu()
  expect([press('Delete'), press('F2')]).toEqual([false, false])
  openMenu()
  expect([press('F2'), document.activeElement, heard.mock.calls.length]).toEqual([true, row, 1])
  expect(press('F2')).toBe(false)
})
