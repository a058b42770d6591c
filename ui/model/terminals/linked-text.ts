import type { TerminalLink } from '@shared/contract/terminals.ts'
import { findLinksInText, type LinkOptions } from './terminal-links.ts'

export interface TextLink {
  link: TerminalLink
  offset: number
  length: number
}
export type LinkedTextSegment =
  | { kind: 'text'; value: string }
  | { kind: 'link'; text: string; link: TerminalLink }

/** Finds links in a text of several lines. Of two that overlap, the first one counts. */
function findTextLinks(text: string, cwd: string | null, options?: LinkOptions): TextLink[] {
  const links: TextLink[] = []
  let lineStart = 0
  for (const line of text.split('\n')) {
    // Skips lines without these characters, because they can't contain a link.
    if (/[/\\:]/.test(line))
      for (const { endOffset, link, startOffset } of findLinksInText(line, cwd, options)) {
        // The end of a tag such as `</b>` is no path.
        if (line[startOffset - 1] === '<' && line[startOffset] === '/') continue
        links.push({ link, offset: lineStart + startOffset, length: endOffset - startOffset })
      }
    lineStart += line.length + 1
  }
  let end = 0
  return links.filter(({ length, offset }) => offset >= end && ((end = offset + length), true))
}

export function segmentLinkedText(
  text: string,
  cwd: string | null,
  options?: LinkOptions,
): LinkedTextSegment[] {
  const segments: LinkedTextSegment[] = []
  let done = 0
  for (const { length, link, offset } of findTextLinks(text, cwd, options)) {
    if (offset > done) segments.push({ kind: 'text', value: text.slice(done, offset) })
    done = offset + length
    segments.push({ kind: 'link', text: text.slice(offset, done), link })
  }
  if (done < text.length || !segments.length) segments.push({ kind: 'text', value: text.slice(done) })
  return segments
}
