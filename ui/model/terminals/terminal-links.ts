import type { TerminalLink } from '@shared/contract/terminals.ts'

/** A link with its place in a text. */
export interface FoundLink {
  start: number
  end: number
  link: TerminalLink
}

const MAX_LENGTH = 200
const WEB = /https?:\/\/[^\s"'!*(){}|\\^<>`]*[^\s"':,.!?{}|\\^~[\]`()<>]/gi
// From the start of a word: "file:" addresses, paths from the root, from here, from home, and a/b/c with a place in it.
const PLACE = '(?::\\d+(?:[:-]\\d+)?|#L\\d+(?:-L?\\d+)?)?'
const FILE = new RegExp(
  `(?<![\\w@~./\\\\-])(?:file:\\/\\/[^\\s"'\`<>]+|(?:\\.{0,2}|~)\\/[^\\s"'\`<>]+|(?:[\\w@.[\\]-]+\\/)+[\\w@.,[\\]-]*${PLACE}|[\\w@-][\\w@.-]*\\.\\w{1,10}:\\d+(?:[:-]\\d+)?)`,
  'g',
)
const SUFFIX = /^(.+?)(?::(\d+)(?::(\d+)|-\d+)?|#L(\d+)(?:-L?\d+)?)$/

/** Without the punctuation and brackets of the sentence around it. */
function trimCandidate(text: string): string {
  let trimmed = text
  for (;;) {
    let next = trimmed.replace(/[,.;:!?'"`]+$/, '')
    for (const [open, close] of ['()', '[]', '{}'])
      if (next.endsWith(close!) && next.split(close!).length > next.split(open!).length)
        next = next.slice(0, -1)
    if (next === trimmed) return next
    trimmed = next
  }
}

export interface FileReference {
  path: string
  line: number | null
  column: number | null
}
/** "src/main.c:12:5", "main.c#L12" and the like. */
export function parseFileReference(text: string): FileReference | null {
  const candidate = trimCandidate(text.trim())
  if (!candidate || candidate.length > MAX_LENGTH || /[\s"'`<>()=]/.test(candidate)) return null
  const [, path = candidate, line, column, anchor] = SUFFIX.exec(candidate) ?? []
  const looksLikePath = /[/\\]/.test(path) || /\.[a-z0-9]{1,10}$/i.test(path)
  if (!looksLikePath) return null
  return { path, line: Number(line ?? anchor) || null, column: Number(column) || null }
}

/** The full path that a text names in a folder; null when that can't be said. */
export function resolveLinkPath(path: string, cwd: string | null): string | null {
  if (/^file:/i.test(path)) {
    try {
      return decodeURIComponent(new URL(path).pathname)
    } catch {
      return null
    }
  }
  if (/^[/~]/.test(path)) return path
  if (!cwd) return null
  const parts: string[] = []
  for (const part of `${cwd}/${path.replaceAll('\\', '/')}`.split('/'))
    if (part === '..') parts.pop()
    else if (part && part !== '.') parts.push(part)
  return `/${parts.join('/')}`
}

function isWebUrl(text: string): boolean {
  try {
    const { origin, username } = new URL(text)
    return !!username || text.toLowerCase().startsWith(origin)
  } catch {
    return false
  }
}

/** Web addresses and files in one line of output. A file without a line number counts only with an unmistakable path. */
export function findLinksInText(text: string, cwd: string | null): FoundLink[] {
  const found: FoundLink[] = []
  for (const { index, 0: url } of text.matchAll(WEB))
    if (isWebUrl(url)) found.push({ start: index, end: index + url.length, link: { kind: 'url', url } })
  for (const { index, 0: match } of text.matchAll(FILE)) {
    const candidate = trimCandidate(match)
    const end = index + candidate.length
    if (found.some(other => index < other.end && end > other.start)) continue
    const reference = parseFileReference(candidate)
    const isBare = !/^(?:file:|[~/]|\.{1,2}\/)/i.test(candidate)
    if (!reference || (isBare && reference.line === null)) continue
    const path = resolveLinkPath(reference.path, cwd)
    if (path && path !== '/') found.push({ start: index, end, link: { kind: 'file', ...reference, path } })
  }
  return found.toSorted((a, b) => a.start - b.start)
}
