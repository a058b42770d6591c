/*
 * Checks that cutting a long paragraph changes nothing: the pieces join to the raw text, each
 * parses as a single block, and together they render like the whole.
 */
import { expect, test } from 'vitest'
import { markdownParser } from '@/model/app/safe-markdown.ts'
import { cutParagraph } from './paragraph-pieces.ts'

const parser = markdownParser('escape')
const inner = (html: string) => html.replace(/^<p>|\s*<\/p>\s*$/g, '')

// In the last sample a piece that began at "2." would turn into a list.
test.each([
  ['plain', 'Some words of a long text. '],
  ['marked', 'See the **big cart**, `src/a b.ts` and [the page](https://a.example/x), [1], snake_case too. '],
  ['lines', '2. line of it - which goes on\nand # on | too\n'],
])('a long paragraph reads the same in pieces: %s', (_, words) => {
  const text = words.repeat(Math.ceil(20_000 / words.length)).trim()
  const [token] = parser.lexer(`Begin ${text}`)
  const pieces = cutParagraph(token!)
  expect(pieces.length).toBeGreaterThan(4)
  expect(pieces.join('')).toBe(token!.raw)
  expect(pieces.every(piece => parser.lexer(piece).length === 1)).toBe(true)
  // The space at the end of a piece is lost in rendering, so it is put back before comparing.
  const joined = pieces.map(piece => inner(parser.parse(piece) as string) + (piece.endsWith(' ') ? ' ' : ''))
  expect(joined.join('')).toBe(inner(parser.parse(`Begin ${text}`) as string))
})

test('what may still be closed is not cut', () => {
  // The `**` is never closed, so about 22,000 characters stay in one piece.
  const [token] = parser.lexer(`Begin **with ${'many words '.repeat(2000)}`)
  expect(cutParagraph(token!)).toHaveLength(1)
})
