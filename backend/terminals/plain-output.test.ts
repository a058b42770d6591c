import { expect, test } from 'vitest'
import { plainOutput } from './plain-output.ts'

test.each([
  ['one\r\ntwo\r\r\n', 'one\ntwo\n'],
  ['10 %\r50 %\rdone\nnext', 'done\nnext'],
  ['| wait\x1b[1G\x1b[32mready\x1b[0m\n', 'ready\n'],
  ['old\x1b[2Knew\r', 'new\r'],
])('%j is shown as %j', (output, shown) => expect(plainOutput(output)).toBe(shown))

test('a very long line takes little time', () => {
  const line = 'a'.repeat(4_000_000)
  const began = performance.now()
  expect(plainOutput(line)).toHaveLength(line.length)
  expect(performance.now() - began).toBeLessThan(5000)
})
