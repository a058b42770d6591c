import type { Token, Tokens } from 'marked'
import { markdownParser } from '@/model/app/texts/safe-markdown.ts'

const PIECE_CHARACTERS = 2000
/** A space between two words. The second word begins with a letter, so on its own it is parsed as a paragraph. */
const GAP = /(?<=[^\s\\]) (?=\p{L})/gu

export interface BlockPiece {
  raw: string
  /** Number of list entries before this piece. */
  entriesBefore: number
}

function cutParagraph({ raw, tokens }: Tokens.Paragraph): string[] {
  const pieces: string[] = []
  let [start, at] = [0, 0]
  for (const inline of tokens) {
    // Cut only in plain text. An opening mark without an end counts as plain text, too: see `hasLongSpans`.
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
 * Cuts a block into pieces that render the same on their own. Only long paragraphs and lists are cut, so that streaming renders
 * just their last pieces again.
 */
export function cutBlock(token: Token): BlockPiece[] {
  if (token.type === 'list') return cutList(token as Tokens.List)
  const isCut = token.type === 'paragraph' && token.raw.length >= 2 * PIECE_CHARACTERS
  const pieces = isCut ? cutParagraph(token as Tokens.Paragraph) : [token.raw]
  return pieces.map(raw => ({ raw, entriesBefore: 0 }))
}

/** Whether a paragraph has a link or emphasis that is longer than a piece, so that it was cut before its end was known. */
export function hasLongSpans(text: string): boolean {
  const long = text.split(/\n[^\S\n]*\n/).filter(({ length }) => length >= 2 * PIECE_CHARACTERS)
  const isLong = ({ raw, type }: Token) => type !== 'text' && raw.length > PIECE_CHARACTERS
  return long.some(part =>
    markdownParser('escape')
      .lexer(part)
      .some(token => token.type === 'paragraph' && token.tokens?.some(isLong)),
  )
}
