import type { Token, Tokens } from 'marked'
import { markdownParser } from '@/model/app/texts/safe-markdown.ts'

const PIECE_CHARACTERS = 2000
/** Between two words of a line: the second one alone begins a paragraph, and nothing else. */
const GAP = /(?<=[^\s\\]) (?=\p{L})/gu

export interface BlockPiece {
  raw: string
  /** How many entries of its list come before it. */
  entriesBefore: number
}

function cutParagraph({ raw, tokens }: Tokens.Paragraph): string[] {
  const pieces: string[] = []
  let [start, at] = [0, 0]
  for (const inline of tokens) {
    // What hasn't found its other end so far in what follows is taken for a character like any other.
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
 * The text of a block in pieces that read the same alone. Only long paragraphs and lists have several: of those that are
 * being written the last pieces are drawn anew, and not all that came before.
 */
export function cutBlock(token: Token): BlockPiece[] {
  if (token.type === 'list') return cutList(token as Tokens.List)
  const isCut = token.type === 'paragraph' && token.raw.length >= 2 * PIECE_CHARACTERS
  const pieces = isCut ? cutParagraph(token as Tokens.Paragraph) : [token.raw]
  return pieces.map(raw => ({ raw, entriesBefore: 0 }))
}

/** Whether something in a paragraph reaches so far that it was cut before its other end came. */
export function hasLongSpans(text: string): boolean {
  const long = text.split(/\n[^\S\n]*\n/).filter(({ length }) => length >= 2 * PIECE_CHARACTERS)
  const isLong = ({ raw, type }: Token) => type !== 'text' && raw.length > PIECE_CHARACTERS
  return long.some(part =>
    markdownParser('escape')
      .lexer(part)
      .some(token => token.type === 'paragraph' && token.tokens?.some(isLong)),
  )
}
