import { expect, test } from 'vitest'
import { LineSplitter } from './backend-frames.ts'

const text = 'a\n\r\nb\u2028ü\rc\r\n\nlast'
const lines = ['a', '', 'b\u2028ü', 'c', '', 'last']

test('finds the same lines wherever the stream is cut', () => {
  const bytes = new TextEncoder().encode(text)
  for (let first = 0; first <= bytes.length; first++) {
    for (let second = first; second <= bytes.length; second++) {
      const found: string[] = []
      const splitter = new LineSplitter(line => found.push(line))
      splitter.push(bytes.subarray(0, first))
      splitter.push(bytes.subarray(first, second))
      splitter.push(bytes.subarray(second))
      splitter.end()
      expect(found).toEqual(lines)
    }
  }
})
