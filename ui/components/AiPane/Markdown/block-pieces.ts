import type { Token, Tokens } from 'marked'
import { markdownParser } from '@/model/app/texts/safe-markdown.ts'

const PIECE_CHARACTERS = 2000
/**
 * A space at which a paragraph can be cut. The next word begins with a letter, so that no piece is parsed as a list or heading.
 */
const GAP = /(?<=[^\s\\]) (?=\p{L})/gu

export interface BlockPiece {
  raw: string
  /** Number of list entries in the pieces before this one. */
  entriesBefore: number
}

function cutParagraph({ raw, tokens }: Tokens.Paragraph): string[] {
  const pieces: string[] = []
  let [start, at] = [0, 0]
  for (const inline of tokens) {
    // Cut only in plain text, not within a link or emphasis. If the end of those hasn't arrived yet, they count as plain text:
    // see `hasLongSpans`.
    if (inline.type === 'text')
      for (const { index } of inline.raw.matchAll(GAP)) {
        const end = at + index + 1
        if (end - start < PIECE_CHARACTERS || raw.length - end < PIECE_CHARACTERS) continue
        pieces.push(raw.slice(start, end))
        start = end
      }
    at += inline.raw.length
  }
  return [...pieces, raw.slice(start)]
}
function cutList({ items, raw }: Tokens.List): BlockPiece[] {
  const pieces: BlockPiece[] = []
  let [start, at, entriesBefore] = [0, 0, 0]
  for (const [index, item] of items.entries()) {
    if (at - start >= PIECE_CHARACTERS) {
      pieces.push({ raw: raw.slice(start, at), entriesBefore })
      ;[start, entriesBefore] = [at, index]
    }
    at += item.raw.length
  }
  return [...pieces, { raw: raw.slice(start), entriesBefore }]
}

/**
 * Cuts a long paragraph or list into pieces that look the same when they are rendered separately. While the text is being
 * streamed, only the last pieces have to be rendered again.
 */
export function cutBlock(token: Token): BlockPiece[] {
  if (token.type === 'list') return cutList(token as Tokens.List)
  const isCut = token.type === 'paragraph' && token.raw.length >= 2 * PIECE_CHARACTERS
  const pieces = isCut ? cutParagraph(token as Tokens.Paragraph) : [token.raw]
  return pieces.map(raw => ({ raw, entriesBefore: 0 }))
}

/** Whether a paragraph has a link or emphasis that is longer than a piece. It may have been cut before its end was known. */
export function hasLongSpans(text: string): boolean {
  const long = text.split(/\n[^\S\n]*\n/).filter(({ length }) => length >= 2 * PIECE_CHARACTERS)
  const isLong = ({ raw, type }: Token) => type !== 'text' && raw.length > PIECE_CHARACTERS
  return long.some(part =>
    markdownParser('escape')
      .lexer(part)
      .some(token => token.type === 'paragraph' && token.tokens?.some(isLong)),
  )
}
