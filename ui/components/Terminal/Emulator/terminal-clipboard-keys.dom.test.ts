import { flushPromises } from '@vue/test-utils'
import type { Terminal } from '@xterm/xterm'
import { beforeEach, expect, it, vi } from 'vitest'
import { getDefaultShortcutBindings } from '@/settings/shortcuts/shortcut-commands.ts'
import { setConfirmationPresenter } from '@/store/app/confirmation.ts'
import { handleTerminalClipboardKeys, pasteIntoTerminal } from './terminal-clipboard-keys.ts'

const clipboard = vi.hoisted(() => ({ readClipboardText: vi.fn(), copyText: vi.fn() }))
vi.mock('@/platform/clipboard.ts', () => clipboard)
beforeEach(() => {
  clipboard.readClipboardText.mockResolvedValue('')
  clipboard.copyText.mockResolvedValue(undefined)
})

const modes = { bracketedPasteMode: false } as Terminal['modes']
const terminal = { getSelection: () => 'chosen', modes, paste: vi.fn() }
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

it('asks before several lines are pasted into a program that would take them one by one', async () => {
  const ask = vi.fn().mockResolvedValue(false)
  setConfirmationPresenter(ask)
  const isPasted = async (text: string, bracketedPasteMode: boolean) => {
    const paste = vi.fn()
    await pasteIntoTerminal({ ...terminal, modes: { ...modes, bracketedPasteMode }, paste }, text)
    return paste.mock.calls.length > 0
  }
  expect([await isPasted('ls\n', false), await isPasted('ls\nrm a', true)]).toEqual([true, true])
  expect(ask).not.toHaveBeenCalled()
  expect(await isPasted('ls\r\nrm a', false)).toBe(false)
  ask.mockResolvedValue(true)
  expect(await isPasted('ls\nrm a', false)).toBe(true)
})
