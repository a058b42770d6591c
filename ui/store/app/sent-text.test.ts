/*
 * Runs each case with the text taken and with it refused, and compares the field's next content.
 */
import { expect, test } from 'vitest'
import { ref } from 'vue'
import { followSent } from './sent-text.ts'

test.each([
  [
    'text appended during the request is kept',
    ['One more', 'One moreSecond'],
    'Second',
    'One more\n\nSecond',
  ],
  [
    'a new text with the same beginning is kept in full',
    ['O', 'One more', 'One more thing'],
    'One more thing',
    'One more thing',
  ],
])('%s', (_, written, taken, refused) => {
  for (const isTaken of [true, false]) {
    const field = ref('One more')
    const settle = followSent(() => field.value)
    // Each value reaches the watcher at once. "O" doesn't start with "One more", which marks the
    // text as replaced.
    for (const text of written) field.value = text
    expect(settle(isTaken)).toBe(isTaken ? taken : refused)
  }
})
