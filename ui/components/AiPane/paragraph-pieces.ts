import type { Token } from 'marked'

const PIECE_CHARACTERS = 2000
/** What may still find its other end further on, and then changes all in between. */
const OPENS = /[*`~]|\[(?![^[\]]*\][^([:])|(?<![\p{L}\p{N}])_/u
/** Between two words of a line: the second one alone begins a paragraph, and nothing else. */
const GAP = /(?<=[^\s\\]) (?=\p{L})/gu

/**
 * The text of a block in pieces that read the same alone. Only long paragraphs have several: of those that are being
 * written the last pieces are drawn anew, and not all that came before.
 */
export function cutParagraph(token: Token): string[] {
  const { raw } = token
  if (token.type !== 'paragraph' || raw.length < 2 * PIECE_CHARACTERS) return [raw]
  const pieces: string[] = []
  let [start, at] = [0, 0]
  for (const inline of token.tokens ?? []) {
    if (inline.type === 'text') {
      if (OPENS.test(inline.raw)) break
      for (const { index } of inline.raw.matchAll(GAP)) {
        const end = at + index + 1
        if (end - start < PIECE_CHARACTERS || raw.length - end < PIECE_CHARACTERS) continue
        pieces.push(raw.slice(start, end))
        start = end
      }
    }
    at += inline.raw.length
  }
  return [...pieces, raw.slice(start)]
}
