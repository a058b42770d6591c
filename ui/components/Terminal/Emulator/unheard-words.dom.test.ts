import { beforeEach, expect, test } from 'vitest'
import { createApp } from 'vue'
import { installToastQueue, useToastQueue } from '@/platform/toast-queue.ts'
import { createUnheardWords } from './unheard-words.ts'

beforeEach(() => installToastQueue(createApp({})))

test('text typed into a script that has ended can be copied, with its lines and corrections', () => {
  const noteUnheard = createUnheardWords({ paneId: 'a', title: () => 'lint', runKeys: () => '' })
  for (const keys of ['1 on', 'w', '\x7f', 'e', '\x1b[A', '\r', 'two']) noteUnheard(keys)
  expect(useToastQueue().toasts.value.map(({ description }) => description)).toEqual(['1 one\ntwo'])
})
