import { effectScope, ref } from 'vue'
import { expect, onTestFinished, test, vi } from 'vitest'
import { useTypingAhead } from '@/commands/shortcuts/typing-ahead.ts'
import { createSentenceKeeper } from './keep-sentence.ts'

test('what is written on when a question comes is no answer to it, and stands in the sentence afterwards', async () => {
  const store = {
    state: { paneFocusRequest: null },
    activePaneId: ref(null),
    railComposerFocusPending: ref(false),
    visiblePaneIds: ref(new Set<string>()),
  }
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  scope.run(() => useTypingAhead(store as never))
  const insertText = vi.fn<(command: string, showsUi: boolean, text: string) => boolean>()
  Object.assign(document, { execCommand: insertText })
  document.body.innerHTML = '<input><dialog open tabindex="-1"><button></button></dialog>'
  const [field, dialog] = [document.querySelector('input')!, document.querySelector('dialog')!]
  const heard: string[] = []
  dialog.addEventListener('keydown', ({ key }) => heard.push(key))
  const sentence = createSentenceKeeper()
  const tell = (hear: (event: Event) => void) => {
    dialog.addEventListener('tell', hear, { once: true })
    return dialog.dispatchEvent(new Event('tell', { cancelable: true }))
  }
  const press = (key: string) =>
    document.activeElement!.dispatchEvent(
      new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }),
    )

  field.focus()
  press('a')
  press('Enter')
  // Asked for: it finds its own place for the keyboard, and nobody writes.
  const isLeftAlone = [tell(sentence.onOpenAutoFocus)]
  dialog.querySelector('button')!.focus()
  press('Enter')
  isLeftAlone.push(tell(sentence.onCloseAutoFocus))
  expect([isLeftAlone, heard.splice(0)]).toEqual([[true, true], ['Enter']])

  // The next sentence begins just as it stands there.
  field.focus()
  press('Enter')
  tell(sentence.onOpenAutoFocus)
  dialog.querySelector('button')!.focus()
  for (const key of 'We ') press(key)
  expect([heard, document.activeElement]).toEqual([[], dialog])
  dialog.blur()
  tell(sentence.onCloseAutoFocus)
  await expect.poll(() => insertText.mock.calls.splice(0).map(([, , text]) => text)).toEqual(['We '])

  press('a')
  expect(tell(sentence.onOpenAutoFocus)).toBe(false)
  expect(document.activeElement).toBe(dialog)
  for (const key of [...' and om', 'Backspace', 'n', 'Enter', 'Escape']) press(key)
  expect(heard).toEqual([])
  dialog.blur()
  tell(sentence.onCloseAutoFocus)
  await expect.poll(() => insertText.mock.calls.map(([, , text]) => text)).toEqual([' and on'])
  expect(document.activeElement).toBe(field)
})
