import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, it, vi } from 'vitest'
import { getDefaultShortcutBindings } from '@/settings/shortcuts/shortcut-commands.ts'
import { handleTerminalClipboardKeys } from './terminal-clipboard-keys.ts'

const clipboard = vi.hoisted(() => ({ readClipboardText: vi.fn(), copyText: vi.fn() }))
vi.mock('@/platform/clipboard.ts', () => clipboard)
beforeEach(() => {
  clipboard.readClipboardText.mockResolvedValue('')
  clipboard.copyText.mockResolvedValue(undefined)
})

const terminal = { getSelection: () => 'chosen', paste: vi.fn() }
const onError = vi.fn()
async function press(letter: string, options = {}, type = 'keydown') {
  const init = { key: letter, code: `Key${letter}`, ctrlKey: true, shiftKey: true, cancelable: true }
  const event = new KeyboardEvent(type, init)
  const bindings = getDefaultShortcutBindings()
  const isTaken = handleTerminalClipboardKeys(event, terminal, { bindings, onError, ...options })
  await flushPromises()
  expect(event.defaultPrevented).toBe(isTaken)
  return isTaken
}

it('copies and pastes by the shortcuts of terminals, and handles no other key', async () => {
  expect(await press('C')).toBe(true)
  expect(clipboard.copyText).toHaveBeenCalledExactlyOnceWith('chosen')
  expect(await press('V')).toBe(true)
  expect(terminal.paste).not.toHaveBeenCalled()
  clipboard.readClipboardText.mockResolvedValue('ls')
  expect(await press('V', { actions: ['copyTerminalSelection'] })).toBe(false)
  expect([await press('X'), await press('V', {}, 'keyup')]).toEqual([false, false])
  expect(await press('V')).toBe(true)
  expect(terminal.paste).toHaveBeenCalledExactlyOnceWith('ls')
})

it('reports an error of the clipboard, and still handles the key', async () => {
  clipboard.readClipboardText.mockRejectedValue(new Error('denied'))
  expect(await press('V')).toBe(true)
  expect(onError).toHaveBeenCalledExactlyOnceWith(new Error('denied'))
})
