/*
 * Runs whole outputs through a real headless terminal and compares the rows that come back.
 * `render` sends several outputs through one shared renderer, so that state left by one could show
 * up in the next. The live tests collect the rows that each report hands over, and add either the
 * last screen or the result of `end` to get the full output.
 */
import { Terminal } from '@xterm/headless'
import { expect, test } from 'vitest'
import { createBlockRenderer } from './block-renderer.ts'
import type { LiveScreen } from './block-worker-messages.ts'
import { LiveMirror } from './live-mirror.ts'
import { BlockRows, blockRowsText, type PackedRows } from './packed-rows.ts'

const bytes = (text: string) => new TextEncoder().encode(text)
const render = (outputs: string[], cols = 20, drawn = {}) =>
  new Promise<BlockRows[]>(resolve => {
    const done: BlockRows[] = []
    const renderer = createBlockRenderer(Terminal, (id, rows) => {
      done[id] = new BlockRows([rows])
      // `filter` skips the holes of outputs that aren't done yet, so the order in which they
      // finish doesn't matter.
      if (done.filter(Boolean).length === outputs.length) resolve(done)
    })
    for (const [id, output] of outputs.entries()) renderer.render(id, cols, bytes(output), drawn)
  })
const textsOf = (rows: BlockRows) => Array.from({ length: rows.length }, (_, row) => rows.textAt(row))

test('each output is rendered as in a new terminal, whatever state the previous one left', async () => {
  const [wild, accents, plain, wrapped, colored] = await render([
    '\x1b[?1049h\x1b[31m\x1b(0qqq\x1b[5;10r\x1b]0;open',
    `e${'\u0301'.repeat(200_000)}`,
    'a\r\n\r\nb\r\n\r\n\r\n',
    `${'x'.repeat(25)}\r\n界界`,
    'a\r\n\x1b[41m  \x1b[m\r\n  \r\n',
  ])
  // Setting the scroll region moves the cursor home, and a left alternate screen counts only up to
  // the cursor, so `qqq` gives no row.
  expect(textsOf(wild!)).toEqual([])
  // One cell holds the letter with all its accents, 1 + 200,000 code units, so the buffer for a
  // row has to grow.
  expect(accents!.textAt(0)).toHaveLength(200_001)
  expect(textsOf(plain!)).toEqual(['a', '', 'b'])
  expect(plain!.at(0)!.runs).toEqual([{ start: 0, end: 1, fg: 0, bg: 0 }])
  expect(textsOf(wrapped!)).toEqual(['x'.repeat(20), 'xxxxx', '界界'])
  // The red spaces count as content, the plain ones after them don't.
  expect(textsOf(colored!)).toEqual(['a', '  '])
  expect(blockRowsText(wrapped!)).toBe(`${'x'.repeat(25)}\n界界`)
})

test('the last words of a program that has crashed in full screen follow its output', async () => {
  // `menu` stands in row 9, below the final cursor in row 3, so it is not among the expected rows.
  const output = 'start\r\n\x1b[?1049h\x1b[Hbar\x1b[9;1Hmenu\x1b[2;1HConnection closed.\r\n'
  const expected = ['start', 'bar', 'Connection closed.']
  const [alone, drawn] = [await render([output]), await render([output], 20, { cols: 30, rows: 10 })]
  expect([alone, drawn].map(([rows]) => textsOf(rows!))).toEqual([expected, expected])
  const mirror = new LiveMirror(Terminal, { cols: 20, rows: 10 }, () => {})
  mirror.write([bytes(output)])
  const rows = await new Promise<PackedRows>(resolve => mirror.end(resolve))
  expect(textsOf(new BlockRows([rows]))).toEqual(expected)
  // The last line has 28 letters: it fits the 30 columns it was drawn in, and is divided after 20
  // when read. Without a line break at its end, the cursor's own row has to be read too.
  const trace = `\x1b[?1049h\x1b[H${'at main\r\n'.repeat(12)}Connection closed by server.`
  const [scrolled] = await render([trace], 20, { cols: 30, rows: 10 })
  expect(textsOf(scrolled!).slice(-3)).toEqual(['at main', 'Connection closed by', ' server.'])
})

test('a picture that was redrawn several times appears once, in the height of its original terminal', async () => {
  const picture = Array.from({ length: 40 }, (_, n) => `row ${n}`)
  const lines = picture.map(line => line.padEnd(30)).join('\r\n')
  // Each repeat starts at the top and overwrites all 40 rows. In a lower terminal, the first rows
  // would scroll off at every pass and stay.
  const outputs = ['before', `\x1b[H${lines}`.repeat(5), 'after']
  const [before, drawn, after] = await render(outputs, 20, { cols: 30, rows: 40 })
  expect(textsOf(drawn!).map(text => text.trim())).toEqual(picture)
  expect([before, after].map(rows => textsOf(rows!))).toEqual([['before'], ['after']])
})

// The first 16 letters fill a row, so the space wraps and `wer` replaces it at the start of the
// second row. In 40 columns, it would overwrite `nam` instead.
test.each([
  ['a line editor that returns to column one', 'name? a long ans \rwer\r\n'],
  ['a line editor that names the column', 'name? a long ans \x1b[1Gwer\r\n'],
])('a line that was typed in a narrower terminal is whole: %s', async (_, output) => {
  const [typed] = await render([output], 40, { cols: 16, rows: 10 })
  expect(textsOf(typed!)).toEqual(['name? a long answer'])
})

test('lines padded with spaces for a wider terminal take one row each', async () => {
  const [filled, barred] = await render(
    ['a'.padEnd(30), 'b\x1b[7m'.padEnd(30)].map(line => `${line}\r\n`.repeat(2)),
  )
  expect(textsOf(filled!).map(text => text.trim())).toEqual(['a', 'a'])
  // Each line has 26 visible cells and so takes two rows. The second holds only inverse spaces,
  // which can be seen and must stay.
  expect(barred!.length).toBe(4)
})

test('a progress bar that was drawn in a wider terminal leaves no rows of its former states', async () => {
  const pages: PackedRows[] = []
  let last: PackedRows | undefined
  const mirror = new LiveMirror(Terminal, { cols: 20, rows: 10 }, news => {
    pages.push(news.rows)
    last = news.page
  })
  const drawn = Array.from(
    { length: 3000 },
    (_, n) => `\r${'='.repeat(28)}${n % 100 ? '' : `\r\x1b[Kepoch ${n}\r\n`}`,
  )
  mirror.write([bytes(drawn.join(''))], { cols: 30, rows: 10 })
  mirror.write([bytes('\r\x1b[Kdone')])
  await expect.poll(() => pages.length).toBe(2)
  // Each report repeats the screen in `page`, so only the last one is added to the rows that
  // scrolled off.
  const texts = [...pages, last!].flatMap(page => textsOf(new BlockRows([page])))
  const epochs = Array.from({ length: 30 }, (_, n) => `epoch ${n * 100}`)
  expect(texts.filter(text => text.startsWith('epoch'))).toEqual(epochs)
  // The limit lies just above the 30 epoch lines, so bars that stay as rows would exceed it.
  expect(texts.length).toBeLessThan(34)
  mirror.dispose()
})

test('no row of a running command is lost when it scrolls off the screen, even in a flood', async () => {
  const pages: PackedRows[] = []
  let screen: LiveScreen | undefined
  const mirror = new LiveMirror(Terminal, { cols: 20, rows: 10 }, news => {
    pages.push(news.rows)
    ;({ screen } = news)
  })
  const lines = Array.from({ length: 5000 }, (_, n) => `line ${n}`)
  // Each write brings at least 1,600 lines, more than the mirror's scrollback of 1,000, so rows
  // must be read during parsing.
  for (let from = 0; from < lines.length; from += 1700)
    mirror.write([
      bytes(
        lines
          .slice(from, from + 1700)
          .map(line => `${line}\r\n`)
          .join(''),
      ),
    ])
  const last = await new Promise<PackedRows>(resolve => mirror.end(resolve))
  expect(textsOf(new BlockRows([...pages, last]))).toEqual(lines)
  // The count joins 4,991 rows that scrolled off and the nine with text on the screen.
  expect(screen).toMatchObject({ alternate: false, lastLine: 'line 4999', lineCount: 5000 })
})
