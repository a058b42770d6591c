import { beforeEach, expect, test } from 'vitest'
import { createApp } from 'vue'
import { installToastQueue, useToastQueue } from '@/platform/toast-queue.ts'
import { createUnheardWords } from './unheard-words.ts'

beforeEach(() => installToastQueue(createApp({})))

test.each([
  ['a sentence in whose middle the script ended', 'rs a', ['g', 'a', 'in'], 'rs again', 'rs again'],
  ['its beginning, which the output has torn', 'edit src', ['/a'], 'edit s\n> lint\nrc', 'edit src/a'],
  ['what was typed after a password, and not that', 'hunter2', [' ', 'ls', '\x1b[A'], 'Password:', 'ls'],
  ['lines and corrections', '', ['1 on', 'w', '\x7f', 'e', '\r', 'two'], '', '1 one\ntwo'],
])('who types where a script has ended can copy %s', (_, heard, lost, screen, kept) => {
  const words = createUnheardWords({
    paneId: 'a',
    title: () => 'lint',
    runKeys: () => '',
    readScreen: () => screen,
  })
  for (const key of heard) words.noteHeard(key)
  for (const keys of lost) words.noteLost(keys)
  expect(useToastQueue().toasts.value.map(({ description }) => description)).toEqual([kept])
})
