import { effectScope, ref } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useTypingAhead } from '@/commands/shortcuts/typing-ahead.ts'
import { useDialogFocus } from './menu-focus.ts'

const store = {
  state: { paneFocusRequest: null, focusedTransientTabId: null },
  activePaneId: ref(null),
  railComposerFocusPending: ref(false),
  visiblePaneIds: ref(new Set<string>()),
  requestPaneFocus: () => {},
}
vi.mock('@/store/useVelmora.ts', () => ({ useVelmora: () => store }))

let scope = effectScope()
beforeEach(() => void (scope = effectScope()))
afterEach(() => scope.stop())

test.each([
  { name: 'comes while somebody writes', writes: true, holder: 'DIALOG' },
  { name: 'was asked for', writes: false, holder: 'BUTTON' },
])('a question that $name: the keyboard is on $holder', async ({ writes, holder }) => {
  const insertText = vi.fn<(command: string, showsUi: boolean, text: string) => boolean>()
  Object.assign(document, { execCommand: insertText })
  document.body.innerHTML = '<input><dialog open tabindex="-1"><button autofocus></button></dialog>'
  const field = document.querySelector('input')!
  const dialog = document.querySelector('dialog')!
  const focus = scope.run(() => (useTypingAhead(store as never), useDialogFocus()))!
  const tell = (hear: (event: Event) => void) => {
    dialog.addEventListener('tell', hear, { once: true })
    dialog.dispatchEvent(new Event('tell', { cancelable: true }))
  }
  const press = (key: string) =>
    document.activeElement!.dispatchEvent(
      new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }),
    )

  field.focus()
  press('a')
  field.dispatchEvent(new InputEvent('input', { bubbles: true }))
  if (!writes) press('Enter')
  tell(focus.onOpenAutoFocus)
  expect(document.activeElement!.tagName).toBe(holder)
  if (!writes) return
  for (const key of [...' and on', 'Enter']) press(key)
  dialog.blur()
  tell(focus.onCloseAutoFocus)
  await expect.poll(() => insertText.mock.calls.map(([, , text]) => text)).toEqual([' and on'])
  await expect.poll(() => document.activeElement).toBe(field)
})
