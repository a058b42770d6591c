import { expect, test } from 'vitest'
import { ref } from 'vue'
import { followSent } from './sent-text.ts'

test.each([
  ['what is written on is the next text', ['One more', 'One moreSecond'], 'Second', 'One more\n\nSecond'],
  [
    'another text that begins alike stays whole',
    ['O', 'One more', 'One more thing'],
    'One more thing',
    'One more thing',
  ],
])('%s', (_, written, taken, refused) => {
  for (const isTaken of [true, false]) {
    const field = ref('One more')
    const settle = followSent(() => field.value)
    for (const text of written) field.value = text
    expect(settle(isTaken)).toBe(isTaken ? taken : refused)
  }
})
