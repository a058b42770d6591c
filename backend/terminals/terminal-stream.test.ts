import { expect, test } from 'vitest'
import { blankQuestions, OutputRing } from './output-ring.ts'
import { ShellMarkReader, unescapeMarkText } from './shell-marks.ts'

test('only marks with the key count, and the key is removed, wherever the stream is cut', () => {
  const key = '01234c9a7be5d8f6a3b7c1e9d5f2a8b4'
  const printed = [
    `\x1b]633;D;1\x07 pretended `,
    `\x1b]633;${key}E;echo é\x07\x1b]633;${key}P\x07é\r\n`,
    `key=${key}\r\n\x1b]633;A\x07$ \x1b]0;title\x07`,
  ].join('')
  const stream = Buffer.from(printed)
  const expected = printed.replaceAll(key, '')
  for (let cut = 0; cut <= stream.length; cut++) {
    const marks: string[] = []
    const reader = new ShellMarkReader(key, ({ letter, rest }) => marks.push(`${letter}:${rest}`))
    const shown = [stream.subarray(0, cut), stream.subarray(cut)].map(part => reader.push(part))
    expect(marks).toEqual(['E:echo é', 'P:'])
    // The first characters of the key may have been returned before they could be recognised.
    expect(
      Buffer.concat(shown)
        .toString()
        .replace(/key=0?1?2?3?4?/, 'key='),
    ).toBe(expected)
  }
})

test('a history line may contain anything, and a missing time is added', () => {
  const key = '01234c9a7be5d8f6a3b7c1e9d5f2a8b4'
  const line = `\x1b]633;${key}He   12* echo "a;\\b\x07\r\n\x1b]633;C\x07é"\r\n${key}\x07`
  const stream = Buffer.from(`${line}\x1b]633;${key}C;OrvoTime=;OrvoCwd=/a\x07b`)
  for (let cut = 0; cut <= stream.length; cut++) {
    const found: string[] = []
    let output = Buffer.alloc(0)
    const reader = new ShellMarkReader(key, ({ letter, rest, start, end }) => {
      found.push(letter, unescapeMarkText(rest))
      places.push([output.length + start, output.length + end])
    })
    const places: number[][] = []
    for (const part of [stream.subarray(0, cut), stream.subarray(cut)])
      output = Buffer.concat([output, reader.push(part)])
    expect(found.slice(0, 3)).toEqual(['e', 'echo "a;\\b\x07\n\x1b]633;C\x07é"', 'C'])
    expect(found[3]).toMatch(/^OrvoCwd=\/a;OrvoTime=\d{13}$/)
    const marks = places.map(([start, end]) => output.toString('utf8', start, end))
    expect(marks.join('') + 'b').toBe(output.toString())
    expect(marks[0]).toBe('\x1b]633;e;echo "a\\x3b\\\\b\\x07\\x0a\\x1b]633\\x3bC\\x07é"\x07')
  }
})

test('queries to the terminal are blanked out without changing the length of the output', () => {
  const asked = 'a\x1b[c\x1b[6nb\x1b]11;?\x07\x1b[0m\x1b[?25h\x1b[>0q\x1bP+q544e\x1b\\c'
  const bytes = blankQuestions(Buffer.from(asked))
  expect(bytes.length).toBe(asked.length)
  expect(bytes.toString().replaceAll('\0', '')).toBe('ab\x1b[0m\x1b[?25hc')
})

test('modes are kept when the output that set them is dropped', () => {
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
