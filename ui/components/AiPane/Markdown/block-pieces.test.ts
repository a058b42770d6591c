/*
 * Checks that long Markdown blocks can be cut into pieces without changing the result. Blocks come
 * from the real parser, go through `cutBlock`, and the pieces are parsed again on their own to be
 * compared with the whole. Emphasis whose end arrives late can't be handled by cutting, so a
 * separate test covers its detection by `hasLongSpans`.
 */
import { expect, test } from 'vitest'
import { markdownParser } from '@/model/app/texts/safe-markdown.ts'
import { cutBlock, hasLongSpans } from './block-pieces.ts'

/**
 * `hasLongSpans` parses in this mode too, so both see the same tokens.
 */
const parser = markdownParser('escape')
/**
 * Strips the outer paragraph tags and the space before the closing one, so that the HTML of
 * several pieces can be joined and compared with that of a single paragraph.
 */
const inner = (html: string) => html.replace(/^<p>|\s*<\/p>\s*$/g, '')

// The last case holds `2.`, `-` and `#` within a paragraph. They are plain text there, but would
// start a list or heading if a piece began with them.
test.each([
  ['plain', 'Some words of a long text. '],
  ['marked', 'See the **big cart**, `src/a b.ts` and [the page](https://a.example/x), [1], snake_case too. '],
  ['with unclosed marks', 'About ~5 ms for a[0 or *more and `less of it. '],
  ['lines', '2. line of it - which goes on\nand # on | too\n'],
])('a long paragraph renders the same in pieces: %s', (_, words) => {
  // Gives about 20,000 characters whatever the length of the words: the 27 characters of the plain
  // case are repeated 741 times, which makes 20,007 before trimming.
  const text = words.repeat(Math.ceil(20_000 / words.length)).trim()
  // Without a first word, the case that starts with `2.` would be parsed as a list instead of a
  // paragraph.
  const [token] = parser.lexer(`Begin ${text}`)
  const pieces = cutBlock(token!).map(({ raw }) => raw)
  // A piece ends at the first usable gap after 2000 characters, so about ten are expected. The
  // lower bound leaves room for gaps that can't be used.
  expect(pieces.length).toBeGreaterThan(4)
  expect(pieces.join('')).toBe(token!.raw)
  expect(pieces.every(piece => parser.lexer(piece).length === 1)).toBe(true)
  // A piece keeps the space at which it was cut, but `inner` drops it from the HTML. It is put
  // back here, as the whole paragraph has it between the two words.
  const joined = pieces.map(piece => inner(parser.parse(piece) as string) + (piece.endsWith(' ') ? ' ' : ''))
  expect(joined.join('')).toBe(inner(parser.parse(`Begin ${text}`) as string))
})

test('emphasis that was cut before its end was known is detected', () => {
  // These 5500 characters exceed the 4000 from which a paragraph is cut.
  const words = 'many words '.repeat(500)
  const [token] = parser.lexer(`Begin **with ${words}`)
  expect(cutBlock(token!).length).toBeGreaterThan(1)
  // Without closing marks the asterisks are plain text, so there is no span to find yet, although
  // the paragraph has already been cut.
  expect(hasLongSpans(`A title\n\nBegin **with ${words}`)).toBe(false)
  // The closing marks turn the words into one emphasis of more than 2000 characters. They follow
  // `to` directly, as marks after a space wouldn't close it.
  expect(hasLongSpans(`A title\n\nBegin **with ${words}to** the end`)).toBe(true)
})

test('a long list is cut between its entries', () => {
  // The nested point must not count as an entry of its own. Every ninth entry is followed by a
  // blank line, so that cuts are tried in a list with gaps too.
  const entry = (n: number) => `${n}. Entry ${n} **of** many\n    - with one of its own\n${n % 9 ? '' : '\n'}`
  const text = Array.from({ length: 300 }, (_, i) => entry(i + 3)).join('')
  const [token] = parser.lexer(text)
  const pieces = cutBlock(token!)
  expect(pieces.length).toBeGreaterThan(4)
  expect(pieces.map(({ raw }) => raw).join('')).toBe(token!.raw)
  // The numbering starts at 3, so a piece with 40 entries before it has to start at 43. This shows
  // that the count matches the numbers in the text.
  for (const { entriesBefore, raw } of pieces)
    expect(parser.lexer(raw)[0]).toMatchObject({ type: 'list', start: entriesBefore + 3, raw })
})
