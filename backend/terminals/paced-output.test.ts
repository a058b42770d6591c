import { expect, test } from 'vitest'
import { OutputRing } from './output-ring.ts'
import { PacedOutput } from './paced-output.ts'

const MB = 1024 * 1024

function open() {
  const stream = { epoch: 1, ring: new OutputRing() }
  const sent: { offset: number; text: string }[] = []
  const pace = new PacedOutput((_, offset, bytes) => sent.push({ offset, text: bytes.toString() }))
  let count = 0
  return {
    stream,
    sent,
    pace,
    print: (bytes: number) => {
      for (const end = stream.ring.endOffset + bytes; stream.ring.endOffset < end;) {
        const offset = stream.ring.endOffset
        const line = Buffer.from(`${count++}`.padStart(999).concat('\n'))
        stream.ring.push(line)
        pace.push(stream, offset, line)
      }
    },
    end: () => sent.at(-1)!.offset + sent.at(-1)!.text.length,
  }
}

test('a view that draws slowly gets every byte once and in order, never far ahead of it', () => {
  const { stream, sent, pace, print, end } = open()
  print(3 * MB)
  for (let drawn = 0; drawn < stream.ring.endOffset; drawn = end(), pace.confirm(stream, 1, drawn))
    expect(end() - drawn).toBeLessThan(2.1 * MB)
  const lines = sent
    .map(({ text }) => text)
    .join('')
    .trimEnd()
    .split('\n')
    .map(Number)
  expect(lines).toEqual(Array.from({ length: stream.ring.endOffset / 1000 }, (_, n) => n))
  print(5000)
  expect(end()).toBe(stream.ring.endOffset)
})

test('a view that fell behind what is kept is told so once, and goes on when it has attached again', () => {
  const { stream, sent, pace, print, end } = open()
  print(6 * MB)
  pace.confirm(stream, 1, end())
  print(MB)
  expect(sent.findIndex(({ text }) => !text)).toBe(sent.length - 1)
  expect(sent.at(-1)!.offset).toBeGreaterThan(4 * MB)
  pace.join(1, stream.ring.endOffset)
  print(1000)
  expect(end()).toBe(stream.ring.endOffset)
})

test('panes that are busy at the same time share what may be under way', () => {
  const panes = Array.from({ length: 10 }, open)
  for (let n = 0; n < 15; n++) for (const { print } of panes) print(100_000)
  const underWay = panes.reduce((sum, { end }) => sum + end(), 0)
  expect(underWay).toBeLessThan(4.5 * MB)
  for (const { pace, stream, end } of panes) {
    const before = end()
    pace.confirm(stream, 1, before)
    expect(end()).toBeGreaterThan(before)
  }
})
