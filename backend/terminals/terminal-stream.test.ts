import { expect, test } from 'vitest'
import { blankQuestions, OutputRing } from './output-ring.ts'
import { type ShellMark, ShellMarkScanner } from './shell-marks.ts'

test('finds the same marks wherever the stream is cut', () => {
  const stream = Buffer.from(
    'x\x1b]633;A\x07$ \x1b]633;B\x07\x1b[31mä\x1b]633;E;echo 1\x07\x1b]633;D;0;OrvoTime=5\x07\x1b]',
  )
  const expected = ['A', 'B', 'E echo 1', 'D 0;OrvoTime=5']
  for (let cut = 0; cut <= stream.length; cut++) {
    const marks: ShellMark[] = []
    const scanner = new ShellMarkScanner(mark => marks.push(mark))
    scanner.push(stream.subarray(0, cut))
    scanner.push(stream.subarray(cut))
    expect(marks.map(({ letter, rest }) => `${letter} ${rest}`.trim())).toEqual(expected)
  }
})

test('a replay asks no old questions again, and every offset stays true', () => {
  const asked = 'a\x1b[c\x1b[6nb\x1b]11;?\x07\x1b[0m\x1b[?25h\x1b[>0q\x1bP+q544e\x1b\\c'
  const bytes = Buffer.from(asked)
  blankQuestions(bytes)
  expect(bytes.length).toBe(asked.length)
  expect(bytes.toString().replaceAll('\0', '')).toBe('ab\x1b[0m\x1b[?25hc')
})

test('what left the ring leaves its modes behind', () => {
  const ring = new OutputRing()
  ring.push(Buffer.from('\x1b[?1049h\x1b[?2004h\x1b[?2004l'))
  for (let n = 0; n < 50; n++) ring.push(Buffer.from(`${'x'.repeat(99_999)}\n`))
  const seed = ring.seed()
  expect(ring.endOffset - seed.length).toBeGreaterThan(1_000_000)
  expect(seed.subarray(0, 200).toString()).toBe('x'.repeat(200))
  ring.push(Buffer.from(`${'y'.repeat(200)}\n`))
  const cut = new OutputRing()
  cut.push(Buffer.from(`\x1b[?1049h${'x'.repeat(3_000_000)}`))
  cut.push(Buffer.from(`${'z'.repeat(100)}\n${'y'.repeat(2_200_000)}`))
  expect(cut.seed().subarray(0, 8).toString()).toBe('\x1b[?1049h')
})
