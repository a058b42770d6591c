import type { TerminalLink } from '@shared/contract/terminals.ts'
import type { RowHighlight } from './block-search.ts'
import type { BlockRow, StyledRun } from './packed-rows.ts'

/** A reference to a task in the output. */
export interface TaskLink {
  kind: 'task'
  text: string
  reference: string
}
/** The part of a link that lies in a row. */
export interface RowLink {
  start: number
  end: number
  link: TerminalLink | TaskLink
}
/** A link in a line, which may span several rows. */
export interface FoundLink {
  startOffset: number
  endOffset: number
  link: RowLink['link']
}
export interface RowSegment {
  text: string
  /** Style of the text; null for plain text. */
  run: StyledRun | null
  link: RowLink['link'] | null
  /** Data attributes for the click handler. */
  attributes?: Record<string, string>
}

function linkAttributes(link: RowLink['link']): Record<string, string> {
  if (link.kind === 'task') return { 'data-task-ref': link.reference }
  if (link.kind === 'url') return { 'data-url': link.url, 'data-link-text': link.text }
  const { path, line, column, text } = link
  return {
    'data-file-link': '',
    'data-path': path,
    'data-line': `${line ?? ''}`,
    'data-column': `${column ?? ''}`,
    'data-link-text': text,
  }
}

/** Splits a row where its style changes and where links and search matches begin or end. */
export function rowSegments(
  row: BlockRow | null,
  links: readonly RowLink[],
  highlights: readonly RowHighlight[] = [],
): RowSegment[] {
  if (!row) return []
  const segments: RowSegment[] = []
  for (const run of row.runs) {
    const cuts = [...links, ...highlights]
      .flatMap(({ start, end }) => [start, end])
      .filter(at => at > run.start && at < run.end)
    const places = [run.start, ...cuts.toSorted((one, other) => one - other), run.end]
    for (let index = 1; index < places.length; index++) {
      const [start, end] = [places[index - 1]!, places[index]!]
      if (start === end) continue
      const link = links.find(one => one.start <= start && one.end > start)?.link ?? null
      const marks = highlights.filter(one => one.start <= start && one.end > start)
      const match = marks.length
        ? { 'data-search-match': marks.some(one => one.isActive) ? 'active' : 'match' }
        : null
      segments.push({
        text: row.text.slice(start, end),
        run: run.fg || run.bg ? run : null,
        link,
        ...((link || match) && { attributes: { ...(link && linkAttributes(link)), ...match } }),
      })
    }
  }
  return segments
}

/** Reads the link from an element's data attributes. */
export function readLinkElement(element: Element): TerminalLink | null {
  const { url, path, line, column, linkText } =
    element.closest<HTMLElement>('[data-url], [data-file-link]')?.dataset ?? {}
  if (url) return { kind: 'url', text: linkText ?? url, url }
  if (!path) return null
  return {
    kind: 'file',
    text: linkText ?? path,
    path,
    line: line ? Number(line) : null,
    column: column ? Number(column) : null,
  }
}
