/*
 * Plays the hand-over from a field to a dialog, with the focus going back once in between.
 */
import { expect, test, vi } from 'vitest'
import { holdTypingForDialog } from './hold-typing.ts'

test('what is typed before a dialog is there goes into its field, and Enter sends nothing behind it', () => {
  vi.useFakeTimers()
  const insertText = vi.fn<(command: string, showsUi: boolean, text: string) => boolean>()
  Object.assign(document, { execCommand: insertText })
  document.body.innerHTML = '<textarea></textarea><div role="dialog"><input /></div>'
  const [behind, field] = [document.querySelector('textarea')!, document.querySelector('input')!]
  const type = (key: string) =>
    document.activeElement!.dispatchEvent(
      new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }),
    )
  behind.focus()
  holdTypingForDialog()
  // `false` means cancelled. Enter is cancelled too but adds nothing to the held text.
  expect(['f', 'i', 'Enter'].map(type)).toEqual([false, false, false])
  field.focus()
  // What has closed gives the keyboard back for a moment.
  behind.focus()
  expect(type('x')).toBe(false)
  field.focus()
  // The last focus began the wait of 100 ms anew; 200 ms lets it run out, and "fi" and "x" come as
  // one insertion.
  vi.advanceTimersByTime(200)
  expect(insertText.mock.calls).toEqual([['insertText', false, 'fix']])
  expect(type('y')).toBe(true)
  vi.useRealTimers()
})
