import { appLinkPattern, parseAppLink } from '@shared/app-links.ts'
import type { TerminalLink } from '@shared/contract/terminals.ts'
import { escapePattern } from '@shared/escape-pattern.ts'
import { hasValidUrlOrigin, trimLinkEnd, webLinkPattern } from '@shared/terminals/web-links.ts'
import { hasFileExtension, isBareRelativePath, isPathForm, resolveLinkPath } from './link-paths.ts'
import { joinWrappedLines, letterToCell, offsetToCell, type TerminalRow } from './wrapped-lines.ts'

const maxLinkTokenLength = 200
const OWN = /orvo:\/\/[^\s"'`<>]*/gi
const PLACE = '(?::\\d+(?:[:-]\\d+)?|#L\\d+(?:-L?\\d+)?)?'
/** Matches the rest of a path. It ends before a line number that is followed by text, as in the output of grep. */
const REST = `(?:(?!:\\d+:\\D)[^\\s"'\`<>])+${PLACE}`
/** Letters of file names. Scripts without capitals are left out, because they write no space before a name. */
const LETTER = '\\p{Lu}\\p{Ll}\\p{M}\\d_'
/**
 * Matches a path of Windows. A folder's name may have blanks there, such as "Ana Maria", unless that is the end of a file's name and
 * the beginning of other text.
 */
const NAME = `[^\\s"'\`<>:*?|\\\\/]+`
const WINDOWS_PATH = `(?:[a-z]:[\\\\/]|\\\\\\\\)(?!,)(?:(?:(?!\\S+\\.\\w+ )${NAME} (?![.-]))*${NAME}[\\\\/])*${REST}`
/** Returns a pattern that matches only at the start of a word. */
function toWordPattern(pattern: string): RegExp {
  return new RegExp(`(?<![${LETTER}@~./\\\\\\]-])${pattern}`, 'giu')
}
/** Patterns for files, the most specific first. */
const FILES = [
  `file:\\/\\/${REST}`,
  WINDOWS_PATH,
  `\\.{1,2}[\\\\/]${REST}`,
  `\\/${REST}`,
  `~[\\\\/][${LETTER}@.,[\\]\\\\/-]+${PLACE}`,
  `(?:[${LETTER}@.[\\]-]+[\\\\/])+[${LETTER}@.,[\\]-]*${PLACE}`,
  // Compilers print a file of their working folder without a path, such as "main.c:12".
  `[${LETTER}@-][${LETTER}@.-]*\\.\\w{1,10}:\\d+(?:[:-]\\d+)?`,
].map(toWordPattern)
const ONLY_WINDOWS_PATH = new RegExp(`^${WINDOWS_PATH}$`, 'i')
/** Patterns for places that have a form of their own: path, line and maybe column. Where the path's ends are known, it may have blanks. */
const PLACES = [
  // Python
  /"([^"<>]+)", line (\d+)/g,
  // .NET
  /(?<= in |(?<!\S)(?=[a-z]:(?!\S+\.\w+ )))((?:[a-z]:)?[\\/][^:"<>|*?]+):line (\d+)/gi,
  // The compilers of C#, C++ and TypeScript, first with an absolute path at the beginning of the line
  /(?<=^\s*(?:[\d:]+>)?)((?:[a-z]:)?[\\/][^:"<>|*?]+\.\w+)\((\d+)(?:,(\d+))?[\d,]*\)(?= ?:)/gi,
  /(?<!\S)((?:[a-z]:)?[^\s:"'<>()]+\.\w+)\((\d+)(?:,(\d+))?[\d,]*\)(?= ?:)/gi,
]
const SUFFIXES = [/^(.+?):(\d+):(\d+)$/, /^(.+?):(\d+)-\d+$/, /^(.+?)#L(\d+)(?:-L?\d+)?$/, /^(.+?):(\d+)$/]

/** A link with its position in a text. `endOffset` is the index after the last character. */
export interface FoundLink {
  startOffset: number
  endOffset: number
  link: TerminalLink
}
export interface LinkOptions {
  /** Accepts "src/app.txt" without a line number. */
  allowLinelessRelative?: boolean
}

export function terminalLinkKey(link: TerminalLink): string {
  return link.kind === 'url' ? `url:${link.url}` : `file:${link.path}:${link.line ?? ''}:${link.column ?? ''}`
}

function trimLinkCandidate(text: string): string {
  let trimmed = text
  for (;;) {
    let next = trimmed.replace(/[,.;:!?'"`]+$/, '')
    for (const [open, close] of ['()', '[]', '{}'] as unknown as [string, string][]) {
      const surplus = next.split(close).length - next.split(open).length
      if (next.length > 2 && next.startsWith(open) && next.endsWith(close)) next = next.slice(1, -1)
      else if (next.endsWith(close) && surplus > 0) next = next.slice(0, -1)
      else if (next.startsWith(open) && surplus < 0) next = next.slice(1)
    }
    if (next === trimmed) return next
    trimmed = next
  }
}

export interface FileReference {
  path: string
  line: number | null
  column: number | null
}
/** Parses references such as "src/main.c:12:5" and "main.c#L12". */
export function parseFileReference(text: string): FileReference | null {
  const whole = text.trim()
  if (!whole || whole.length > maxLinkTokenLength) return null
  const trimmed = trimLinkCandidate(whole)
  if (!trimmed || (/[\s"'`<>()=]/.test(trimmed) && !ONLY_WINDOWS_PATH.test(trimmed))) return null
  const candidate = trimmed.replace(/[\\/]+$/, '')
  if (!candidate) return null
  const isPathLikeCandidate = (path: string) =>
    candidate !== trimmed || /[\\/]/.test(path) || hasFileExtension(path)
  for (const suffix of SUFFIXES) {
    const [, path, line, column] = suffix.exec(candidate) ?? []
    if (path && isPathLikeCandidate(path))
      return { path, line: Number(line), column: column ? Number(column) : null }
  }
  return isPathLikeCandidate(candidate) ? { path: candidate, line: null, column: null } : null
}

function toFileLink(
  text: string,
  cwd: string | null,
  { allowLinelessRelative = false }: LinkOptions = {},
): TerminalLink | null {
  const reference = parseFileReference(text)
  return reference && linkTo(reference, text, cwd, allowLinelessRelative)
}
function linkTo(
  reference: FileReference,
  text: string,
  cwd: string | null,
  allowLinelessRelative = false,
): TerminalLink | null {
  const { path, line } = reference
  const isBareFile = line !== null && hasFileExtension(path)
  if (!isPathForm(path) && !isBareFile) return null
  if (isBareRelativePath(path) && line === null && !(allowLinelessRelative && hasFileExtension(path)))
    return null
  const resolved = resolveLinkPath(path, cwd)
  // Serial monitors and flashing tools print their port. An editor would take over the device, or wait for its end.
  const isNoFile = !resolved || resolved === '/' || resolved.startsWith('/dev/')
  return !isNoFile ? { kind: 'file', text, ...reference, path: resolved } : null
}

/** Finds web links, links into the application and files, in order. */
export function findLinksInText(text: string, cwd: string | null, options?: LinkOptions): FoundLink[] {
  const found: FoundLink[] = []
  const own = [...text.matchAll(OWN)].map(({ index, 0: link }) => ({
    startOffset: index,
    endOffset: index + link.length,
  }))
  function scanLinkMatches(
    pattern: RegExp,
    build: (candidate: string, groups: readonly (string | undefined)[]) => TerminalLink | null,
  ): void {
    for (const match of text.matchAll(pattern)) {
      const { index: startOffset } = match
      const candidate = PLACES.includes(pattern) ? match[0] : trimLinkEnd(match[0])
      const endOffset = startOffset + candidate.length
      const overlaps = (other: Omit<FoundLink, 'link'>) =>
        startOffset < other.endOffset && endOffset > other.startOffset
      if (!candidate || found.some(overlaps) || (pattern !== appLinkPattern && own.some(overlaps))) continue
      const link = build(candidate, match)
      if (link) found.push({ startOffset, endOffset, link })
    }
  }
  scanLinkMatches(webLinkPattern, url => (hasValidUrlOrigin(url) ? { kind: 'url', text: url, url } : null))
  scanLinkMatches(appLinkPattern, url => (parseAppLink(url) ? { kind: 'url', text: url, url } : null))
  for (const pattern of PLACES)
    scanLinkMatches(pattern, (place, [, path, line, column]) =>
      linkTo({ path: path!, line: Number(line), column: column ? Number(column) : null }, place, cwd),
    )
  // The working folder's name may have blanks. Without this, its files would be taken for two paths that lead nowhere.
  if (cwd && /\s/.test(cwd)) {
    scanLinkMatches(toWordPattern(`${escapePattern(cwd)}[\\\\/]${REST}`), place => {
      const [start, inside] = [place.slice(0, cwd.length + 1), place.slice(cwd.length + 1)]
      const { path, ...position } = parseFileReference(inside) ?? { path: inside, line: null, column: null }
      return linkTo({ path: start + path, ...position }, place, cwd)
    })
  }
  for (const pattern of FILES)
    scanLinkMatches(pattern, candidate => {
      const link = toFileLink(candidate, cwd, options)
      // Shell prompts contain their folder in this form, such as "~/shop". It isn't a link.
      const isPrompt = link?.kind === 'file' && /^~(?!.*\.\w+$)/.test(link.path) && link.line === null
      return isPrompt ? null : link
    })
  return found.toSorted((a, b) => a.startOffset - b.startOffset)
}

export interface CellPlace {
  x: number
  y: number
}
/** Columns and rows count from 1. `end` is the last character's cell. */
export interface LocatedLink {
  link: TerminalLink
  range: { start: CellPlace; end: CellPlace }
}
/** Finds links that may span several rows. */
export function findLinksInLines(rows: readonly TerminalRow[], cwd: string | null): LocatedLink[] {
  return joinWrappedLines(rows).flatMap(({ text, segments }) =>
    findLinksInText(text, cwd).map(({ startOffset, endOffset, link }) => ({
      link,
      range: { start: letterToCell(segments, startOffset), end: offsetToCell(segments, endOffset) },
    })),
  )
}
