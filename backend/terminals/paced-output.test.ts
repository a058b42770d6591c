/*
 * Feeds printed output through a ring into the pacing of views, and checks what is sent and when.
 * Most tests use `open`, which records each message with its offset, and play the view by
 * confirming offsets themselves. The last one draws the messages in a headless terminal and
 * compares it with one that got everything.
 */
import xterm from '@xterm/headless'
import { expect, onTestFinished, test, vi } from 'vitest'
import { OutputRing } from './output-ring.ts'
import { PacedOutput, type BusyPanes } from './paced-output.ts'

const MB = 1024 * 1024

function open(busyPanes: BusyPanes = new Map()) {
  const stream = { epoch: 1, ring: new OutputRing() }
  const sent: { offset: number; text: string }[] = []
  const pace = new PacedOutput((_, offset, bytes) => sent.push({ offset, text: bytes.toString() }), busyPanes)
  let count = 0
  return {
    stream,
    sent,
    pace,
    print: (bytes: number) => {
      for (const end = stream.ring.endOffset + bytes; stream.ring.endOffset < end;) {
        const offset = stream.ring.endOffset
        // Each line has 1000 bytes, 999 for the padded number and one line feed, so a lost or
        // repeated line shows up as a wrong number.
        const line = Buffer.from(`${count++}`.padStart(999).concat('\n'))
        stream.ring.push(line)
        pace.push(stream, offset, line)
      }
    },
    // The text is ASCII, so its length equals its bytes. Needs at least one message.
    end: () => sent.at(-1)!.offset + sent.at(-1)!.text.length,
  }
}

test('a slow view gets every byte once and in order, never far ahead of what it has drawn', () => {
  const { stream, sent, pace, print, end } = open()
  print(2 * MB)
  // `drawn` is taken before the confirmation releases more, so the check measures how far the new
  // messages run ahead of it.
  for (let drawn = 0; drawn < stream.ring.endOffset; drawn = end(), pace.confirm(stream, 1, drawn))
    expect(end() - drawn).toBeLessThan(0.6 * MB)
  const lines = sent
    .map(({ text }) => text)
    .join('')
    .trimEnd()
    .split('\n')
    .map(Number)
  // 2 MB are 2,097,152 bytes, so 2098 lines are printed, numbered from 0 to 2097.
  expect(lines).toEqual(Array.from({ length: stream.ring.endOffset / 1000 }, (_, n) => n))
  print(5000)
  expect(end()).toBe(stream.ring.endOffset)
})

test('a view that fell behind the stored output is told once, and continues after attaching again', () => {
  const { stream, sent, pace, print, end } = open()
  print(6 * MB)
  // The ring keeps less than 3 MB, so the bytes after the confirmed ones are gone by now.
  pace.confirm(stream, 1, end())
  print(MB)
  // The empty message is the notice. As the first empty one is also the last message, nothing
  // followed it, although more was printed.
  expect(sent.findIndex(({ text }) => !text)).toBe(sent.length - 1)
  expect(sent.at(-1)!.offset).toBeGreaterThan(4 * MB)
  pace.join(1, stream.ring.endOffset)
  print(1000)
  expect(end()).toBe(stream.ring.endOffset)
})

test('panes that are busy at the same time share the limit of undrawn output', () => {
  const busyPanes: BusyPanes = new Map()
  const panes = Array.from({ length: 10 }, () => open(busyPanes))
  // Prints 15 MB in turns, so that all panes have undrawn output at the same time.
  for (let n = 0; n < 15; n++) for (const { print } of panes) print(100_000)
  const underWay = panes.reduce((sum, { end }) => sum + end(), 0)
  expect(underWay).toBeLessThan(4.5 * MB)
  for (const { pace, stream, end } of panes) {
    const before = end()
    pace.confirm(stream, 1, before)
    expect(end()).toBeGreaterThan(before)
  }
})

test('a view that is far behind skips lines that scroll through, and ends with the same content', async () => {
  // Stops the clock, so that the view never counts as too slow to draw, however slow the machine is.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(0)
  onTestFinished(() => clock.mockRestore())
  const stream = { epoch: 1, ring: new OutputRing() }
  const shown = new xterm.Terminal({ scrollback: 50, allowProposedApi: true })
  let received = 0
  let behind = 0
  const waiting: [Buffer, number][] = []
  // `covered` is the length of the stream that a message stands for, which exceeds `bytes` when
  // lines are skipped. Its sum has to meet the next offset exactly.
  const pace = new PacedOutput((_, offset, bytes, covered) => {
    expect(offset).toBe(behind)
    behind += covered
    received += bytes.length
    waiting.push([bytes, behind])
  }, new Map())
  pace.join(1, 0, { lines: 100, seed: Buffer.alloc(0) })
  const draw = async () => {
    const [bytes, end] = waiting.shift()!
    await new Promise<void>(done => shown.write(bytes, done))
    pace.confirm(stream, 1, end)
  }
  const whole = new xterm.Terminal({ scrollback: 50, allowProposedApi: true })
  for (let n = 0; n < 3000; n++) {
    // Titles and the output of full-screen programs can't be left out.
    const mark = n === 1500 ? '\x1b]0;half\x07' : n === 2000 ? '\x1b[?1049h' : n === 2400 ? '\x1b[?1049l' : ''
    const printed = Buffer.from(`${mark}\x1b[3${n % 8}m${n} ${'x'.repeat(2000)}\r\n`)
    const offset = stream.ring.endOffset
    stream.ring.push(printed)
    pace.push(stream, offset, printed)
    await new Promise<void>(done => whole.write(printed, done))
    // Drawing one message per ten lines lets the view fall behind. Later it catches up at every
    // 50th line, so skipping also has to start anew.
    if (n % 10 === 0 && waiting.length) await draw()
    if (n > 1300 && n % 50 === 0) while (waiting.length) await draw()
  }
  while (waiting.length) await draw()
  expect(received).toBeLessThan(stream.ring.endOffset)
  const read = ({ buffer }: typeof shown) =>
    Array.from({ length: buffer.active.length }, (_, row) => buffer.active.getLine(row)!.translateToString())
  expect(read(shown)).toEqual(read(whole))
})
