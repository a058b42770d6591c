/*
 * Feeds output with escape sequences to the code that reads marks, blanks queries and stores
 * output, then checks what is left of it. The first tests compare bytes. The later ones push
 * output to an `OutputRing` and take its `seed()`, which several of them draw in a headless
 * terminal, because different bytes may lead to the same screen. The ring finishes part of its
 * work later, so tests about that result wait for `whenSettled()` or `isBehind` first.
 */
import { unescapeMarkText } from '@shared/terminals/mark-text.ts'
import xterm from '@xterm/headless'
import { expect, test } from 'vitest'
import { keepLastLines } from './last-lines.ts'
import { OutputRing } from './output-ring.ts'
import { blankQuestions } from './terminal-questions.ts'
import { printNextRun, takeLastRun } from './script-runs.ts'
import { ShellMarkReader } from './shell-marks.ts'

test('only marks with the key count, and the key is removed, wherever the stream is cut', () => {
  const key = '01234c9a7be5d8f6a3b7c1e9d5f2a8b4'
  const printed = [
    `\x1b]633;D;1\x07 pretended `,
    `\x1b]633;${key}E;echo é\x07\x1b]633;${key}P\x07é\r\n`,
    `key=${key}\r\n\x1b]633;A\x07$ \x1b]0;title\x07`,
  ].join('')
  const stream = Buffer.from(printed)
  const expected = printed.replaceAll(key, '')
  // Cuts after every byte, so also inside a mark, the key and the two bytes of `é`. At 0 and at
  // the full length one part is empty, which covers the uncut stream.
  for (let cut = 0; cut <= stream.length; cut++) {
    const marks: string[] = []
    const reader = new ShellMarkReader(key, ({ letter, rest }) => marks.push(`${letter}:${rest}`))
    const shown = [stream.subarray(0, cut), stream.subarray(cut)].map(part => reader.push(part))
    // `D;1` and `A` came without the key. They stay in the output as printed, but aren't reported.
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
  // The line itself contains BEL and a complete mark, so only the key followed by BEL may end it.
  // The number `12*` in front of the command isn't part of it.
  const line = `\x1b]633;${key}He   12* echo "a;\\b\x07\r\n\x1b]633;C\x07é"\r\n${key}\x07`
  const stream = Buffer.from(`${line}\x1b]633;${key}C;OrvoTime=;OrvoCwd=/a\x07b`)
  for (let cut = 0; cut <= stream.length; cut++) {
    const found: string[] = []
    let output = Buffer.alloc(0)
    const reader = new ShellMarkReader(key, ({ letter, rest, start, end }) => {
      found.push(letter, unescapeMarkText(rest))
      // The callback runs within `push`, before `output` is assigned again. `output.length` is
      // therefore the length of the earlier parts, and turns a place in the current part into one
      // in the whole output.
      places.push([output.length + start, output.length + end])
    })
    const places: number[][] = []
    for (const part of [stream.subarray(0, cut), stream.subarray(cut)])
      output = Buffer.concat([output, reader.push(part)])
    expect(found.slice(0, 3)).toEqual(['e', 'echo "a;\\b\x07\n\x1b]633;C\x07é"', 'C'])
    // The empty `OrvoTime=` is replaced by a time in milliseconds, which goes to the end.
    expect(found[3]).toMatch(/^OrvoCwd=\/a;OrvoTime=\d{13}$/)
    const marks = places.map(([start, end]) => output.toString('utf8', start, end))
    // The two marks lie side by side and cover everything but the final `b`, so their places have
    // neither a gap nor an overlap.
    expect(marks.join('') + 'b').toBe(output.toString())
    // Semicolons, backslashes and control characters are escaped, since a raw BEL in the command
    // would end the mark too early.
    expect(marks[0]).toBe('\x1b]633;e;echo "a\\x3b\\\\b\\x07\\x0a\\x1b]633\\x3bC\\x07é"\x07')
  }
})

test('queries to the terminal are blanked out without changing the length of the output', () => {
  const asked = 'a\x1b[c\x1b[6nb\x1b]11;?\x07\x1b[0m\x1b[?25h\x1b[>0q\x1bP+q544e\x1b\\c'
  const bytes = blankQuestions(Buffer.from(asked))
  // Offsets into the output stay valid only if each query is replaced by as many NUL bytes. The
  // colour reset and the sequence that shows the cursor are no queries and remain.
  expect(bytes.length).toBe(asked.length)
  expect(bytes.toString().replaceAll('\0', '')).toBe('ab\x1b[0m\x1b[?25hc')
})

const SIZE = { cols: 60, rows: 10 }
/** The lines of a terminal that has drawn an output, its cursor, and whether a program has hidden that. */
async function draw(output: Buffer): Promise<string[]> {
  const options = { scrollback: 5000, scrollOnEraseInDisplay: true, allowProposedApi: true }
  const terminal = new xterm.Terminal({ ...SIZE, ...options })
  // xterm parses asynchronously, so the buffer is complete only when the callback is called.
  await new Promise<void>(done => terminal.write(output, done))
  const { active } = terminal.buffer
  const lines = Array.from({ length: active.length }, (_, row) =>
    active.getLine(row)!.translateToString(true),
  )
  // The last entry is the buffer's type with the cursor's column and row on the screen, such as
  // `normal 0 1`. Tests that compare only lines must cut it off.
  return [...lines, `${active.type} ${active.cursorX} ${active.cursorY}`]
}
/**
 * The bar shrinks from 29 blocks to none when `n` goes from 29 to 30. Without the erasing sequence
 * at the end, old blocks would remain.
 */
const bar = (n: number) => `\r${n % 100}%|${'█'.repeat(n % 30)}|\x1b[K`
/**
 * From the second state on, the cursor first goes up two lines to overwrite both bars. State 0
 * doesn't, so it leaves the line above intact.
 */
const twoBars = (n: number) => `\x1b[?25l${n ? '\x1b[2A' : ''}\x1b[2Kepoch ${n}\r\n\x1b[2K${bar(n)}\r\n`

test.each([
  ['a progress bar', (n: number) => bar(n) + (n % 600 ? '' : `\rminute ${n / 600}\x1b[K\r\n`)],
  [
    'two bars below lines',
    (n: number) => (n % 600 ? twoBars(n % 600) : `minute ${n / 600}\r\n${twoBars(0)}`),
  ],
])(
  'an hour of output keeps all its lines, and no state of a line that was overwritten: %s',
  async (_, print) => {
    const ring = new OutputRing()
    ring.terminalSize = () => SIZE
    const all: Buffer[] = []
    for (let n = 0; n < 36_000; n++) {
      // Terminals ignore NUL. The padding brings the output to at least 36,000 × 140 bytes, about
      // 4.8 MiB, so the limit of 3.2 MiB below can't be met by keeping everything.
      const printed = Buffer.from(print(n).padEnd(140, '\0'))
      all.push(printed)
      ring.push(printed)
    }
    const expected = await draw(Buffer.concat(all))
    const seed = ring.seed()
    expect(await draw(seed)).toEqual(expected)
    await expect.poll(() => ring.isBehind).toBe(false)
    expect(ring.seed().length).toBeLessThan(3.2 * 1024 * 1024)
    expect(await draw(ring.seed())).toEqual(expected)
    // The output has at most about 180 lines, so keeping the last 900 mustn't remove any.
    expect(await draw(ring.seed(output => keepLastLines(output, 900)))).toEqual(expected)
  },
)

test('lines that were overwritten stay single lines in a narrower terminal, also those of earlier runs', async () => {
  const ring = new OutputRing()
  let size = SIZE
  ring.terminalSize = () => size
  const run = (name: string) => {
    for (let n = 0; n <= 3000; n++) {
      // 59 characters fit into 60 columns, but wrap in 30. There, `\r` returns only to the start
      // of the second row, and each overwritten state would leave a row behind.
      ring.push(Buffer.from(`\r${`${n}`.padEnd(59, '=')}`))
      if (n % 600 === 0) ring.push(Buffer.from(`\r\x1b[K${name} ${n}\r\n`))
    }
  }
  run('first')
  ring.push(Buffer.from(printNextRun(ring.seed())))
  run('second')
  ring.settle()
  size = { cols: 30, rows: 10 }
  await ring.whenSettled()
  // Also matches runs of `=`, so that a leftover state shows up as an extra entry.
  const lines = (output: Buffer) => output.toString().match(/(?:first|second) \d+|=+/g)
  const all = ['first', 'second'].map(name => [0, 600, 1200, 1800, 2400, 3000].map(n => `${name} ${n}`))
  expect(lines(ring.seed())).toEqual(all.flat())
  expect(lines(ring.seed(takeLastRun))).toEqual(all[1])
})

test('a view that opens while a character or an escape sequence is half read shows it whole', async () => {
  const printed = Buffer.from('\r10%\r20%\x1b[K\r\n\x1b[38;5;120m漢字\x1b[0m\x1b]0;title\x07 done')
  const expected = await draw(printed)
  // Byte 10 lies within `\x1b[K`. Later cuts also split the colour sequence, the three-byte
  // characters and the title.
  for (let at = 10; at < printed.length; at++) {
    const ring = new OutputRing()
    ring.terminalSize = () => SIZE
    ring.push(printed.subarray(0, at))
    ring.settle()
    await ring.whenSettled()
    expect(await draw(Buffer.concat([ring.seed(), printed.subarray(at)]))).toEqual(expected)
  }
})

test("a full-screen program in a script's second run covers both runs, which are there again when it ends", async () => {
  const ring = new OutputRing()
  ring.terminalSize = () => SIZE
  ring.push(Buffer.from('\r10%\r20%\r\nfirst run\r\n'))
  const next = printNextRun(ring.seed())
  ring.push(Buffer.from(`${next}second run\r\n\x1b[?1049h\x1b[2J\x1b[Hfull screen`))
  ring.settle()
  await ring.whenSettled()
  const drawAfter = async (rest: string) =>
    (await draw(Buffer.concat([ring.seed(), Buffer.from(rest)]))).slice(0, -1).filter(Boolean)
  expect(await drawAfter('')).toEqual(['full screen'])
  // `latest` is written over `second` at the top left of the screen. That works only if the second
  // run begins there, with the first run scrolled out above it.
  const lines = ['20%', 'first run', expect.stringContaining('Run again'), 'latest run', 'after']
  expect(await drawAfter('\x1b[?1049lafter\x1b[Hlatest')).toEqual(lines)
})

test('a colour and modes that a program has set apply to all of its endless lines', async () => {
  const ring = new OutputRing()
  ring.terminalSize = () => SIZE
  ring.push(Buffer.from('\x1b[33m\x1b[?25l\x1b[?2004h'))
  const lines = Buffer.from(Array.from({ length: 1000 }, (_, n) => `line ${n}\r\n`).join(''))
  for (let n = 0; n < 1000; n++) ring.push(lines)
  await ring.whenSettled()
  const terminal = new xterm.Terminal({ ...SIZE, scrollback: 5000, allowProposedApi: true })
  await new Promise<void>(done => terminal.write(ring.seed(), done))
  const { active } = terminal.buffer
  const colors = [0, active.length - 2].map(row => active.getLine(row)!.getCell(0)!.getFgColor())
  // The buffer is full at 5000 + 10 lines. Colour 3 is what `\x1b[33m` sets. The last row is empty
  // after the final line break, hence `length - 2`.
  expect([active.length, ...colors]).toEqual([5000 + SIZE.rows, 3, 3])
  expect(terminal.modes.bracketedPasteMode).toBe(true)
  expect(ring.seed().includes('\x1b[?25l')).toBe(true)
})

test('a hidden cursor stays hidden when the output that hid it is dropped', async () => {
  const ring = new OutputRing()
  ring.push(Buffer.from('\x1b[?25l'))
  for (let n = 0; n < 5000; n++) ring.push(Buffer.from(`${'x'.repeat(999)}\n`))
  expect(ring.seed().includes('\x1b[?25l')).toBe(true)
  // The sequence has six bytes and must come first, although the three lines kept don't contain
  // it.
  expect(
    ring
      .seed(output => keepLastLines(output, 3))
      .subarray(0, 6)
      .toString(),
  ).toBe('\x1b[?25l')
})

test('what a script has printed since it cleared the screen is visible in a lower terminal, too', async () => {
  const ring = new OutputRing()
  ring.terminalSize = () => ({ ...SIZE, rows: 20 })
  ring.push(Buffer.from(`building\r10%\r20%\r\n${'\r\n'.repeat(19)}\x1b[H\x1b[Jready\r\n`))
  ring.settle()
  await ring.whenSettled()
  const drawn = await draw(ring.seed())
  const screen = drawn.slice(-1 - SIZE.rows, -1)
  // `20%` overwrites the start of `building`, which gives `20%lding`. The 20 line breaks scroll it
  // out of the 20 rows before the screen is cleared, so `ready` is in the first row and the cursor
  // in the one below.
  expect([drawn[0], screen[0], drawn.at(-1)]).toEqual(['20%lding', 'ready', 'normal 0 1'])
})
