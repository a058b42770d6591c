import type { TerminalLink } from '@shared/contract/terminals.ts'
import type { IBufferRange, ILink, Terminal } from '@xterm/xterm'
import {
  type CellPlace,
  findLinksInLines,
  findLinksInText,
  type LocatedLink,
  terminalLinkKey,
} from '@/model/terminals/terminal-links.ts'
import { joinWrappedLines, letterToCell, type TerminalRow } from '@/model/terminals/wrapped-lines.ts'
import { cachedPathExists, checkPathsExist } from '@/store/app/path-exists-cache.ts'

/**
 * Whether a row continues the one before it. Rows behind the last one have to be ruled out, because the widget would return the
 * first ones for them.
 */
const isWrapped = ({ buffer: { active } }: Terminal, row: number) =>
  row < active.length && active.getLine(row)?.isWrapped === true
function readRows(terminal: Terminal, start: number, end: number): TerminalRow[] {
  const rows: TerminalRow[] = []
  for (let row = start; row < end; row++) {
    const line = terminal.buffer.active.getLine(row)
    const goesOn = isWrapped(terminal, row + 1)
    if (line) rows.push({ text: line.translateToString(!goesOn), isWrapped: line.isWrapped })
  }
  return rows
}
function findLine(terminal: Terminal, row: number): [start: number, end: number] {
  let start = row
  let end = row + 1
  while (start > 0 && isWrapped(terminal, start)) start--
  while (isWrapped(terminal, end)) end++
  return [start, end]
}
export function readRecentTerminalLines(terminal: Terminal, count: number): string {
  const { length } = terminal.buffer.active
  const lines = joinWrappedLines(readRows(terminal, Math.max(0, length - count), length))
  return lines
    .map(({ text }) => text)
    .join('\n')
    .trimEnd()
}

/** Column of a character in its row, both counted from zero. A character may take two columns or share one. */
function columnOf({ buffer, cols }: Terminal, row: number, letter: number): number {
  const line = buffer.active.getLine(row)
  if (!line) return letter
  const cell = buffer.active.getNullCell()
  let passed = 0
  for (let x = 0; x < cols; x++) {
    line.getCell(x, cell)
    if (!cell.getWidth()) continue
    passed += cell.getChars().length || 1
    if (passed > letter) return x
  }
  return cols
}
function toRange(terminal: Terminal, firstRow: number, { start, end }: LocatedLink['range']): IBufferRange {
  const place = ({ x, y }: CellPlace) => ({ x: columnOf(terminal, firstRow + y - 1, x - 1), y: firstRow + y })
  const [from, behind] = [place(start), place(end)]
  return { start: { x: from.x + 1, y: from.y }, end: behind }
}

/** Applies `find` to the text of one row (counted from one), and adds the cells of each result. */
export function findReferencesInRow<T extends { start: number; end: number }>(
  terminal: Terminal,
  row: number,
  find: (text: string) => T[],
): (T & { text: string; range: IBufferRange })[] {
  const text = terminal.buffer.active.getLine(row - 1)?.translateToString(true) ?? ''
  return find(text).map(found => ({
    ...found,
    text: text.slice(found.start, found.end),
    range: toRange(terminal, row - 1, {
      start: { x: found.start + 1, y: 1 },
      end: { x: found.end + 1, y: 1 },
    }),
  }))
}

async function keepExisting<T extends { link: TerminalLink }>(links: T[], cwd: string): Promise<T[]> {
  const paths = links.flatMap(({ link }) => (link.kind === 'file' ? [link.path] : []))
  if (paths.length) await checkPathsExist(cwd, paths)
  return links.filter(({ link }) => link.kind === 'url' || cachedPathExists(cwd, link.path) === true)
}

interface LinkHandlers {
  cwd: () => string
  open: (link: TerminalLink, event: MouseEvent) => void
  hover: (link: TerminalLink | null) => void
}

/** Makes links in the output clickable. Only the line under the pointer is searched. */
export function installTerminalLinks(terminal: Terminal, { cwd, open, hover }: LinkHandlers): void {
  terminal.registerLinkProvider({
    provideLinks(row, answer) {
      const [start, end] = findLine(terminal, row - 1)
      keepExisting(findLinksInLines(readRows(terminal, start, end), cwd()), cwd()).then(
        found => {
          const links = found.map(({ link, range }): ILink => ({
            text: link.text,
            range: toRange(terminal, start, range),
            activate: event => event.button === 0 && open(link, event),
            hover: () => hover(link),
            leave: () => hover(null),
          }))
          answer(links.length ? links : undefined)
        },
        () => answer(undefined),
      )
    },
  })
  terminal.options.linkHandler = {
    activate: (event, url) => open({ kind: 'url', text: url, url }, event),
    hover: (_, url) => hover({ kind: 'url', text: url, url }),
    leave: () => hover(null),
    // Programs can print hyperlinks with any address. Only web addresses may be opened.
    allowNonHttpProtocols: false,
  }
}

/** The links in a text, the newest first. */
export async function collectTextLinks(text: string, cwd: string): Promise<TerminalLink[]> {
  const links = (await keepExisting(findLinksInText(text, cwd), cwd)).map(({ link }) => link).toReversed()
  const unique = new Map<string, TerminalLink>()
  for (const link of links) if (!unique.has(terminalLinkKey(link))) unique.set(terminalLinkKey(link), link)
  return [...unique.values()]
}
/** The links in the widget from the row `start` on, the newest first. */
export function collectBufferLinks(terminal: Terminal, cwd: string, start: number): Promise<TerminalLink[]> {
  const lines = joinWrappedLines(readRows(terminal, start, terminal.buffer.active.length))
  return collectTextLinks(lines.map(line => line.text).join('\n'), cwd)
}

/** Position of a match in terminal cells, counted from zero. */
export interface BufferMatch {
  row: number
  column: number
  length: number
}
/** The matches of a pattern in the widget, the oldest first. */
export function findInTerminal(terminal: Terminal, pattern: RegExp): BufferMatch[] {
  const found: BufferMatch[] = []
  for (const { text, segments } of joinWrappedLines(readRows(terminal, 0, terminal.buffer.active.length)))
    for (const { index, 0: match } of text.matchAll(pattern)) {
      const [start, last] = [index, index + match.length - 1].map(letter => {
        const { x, y } = letterToCell(segments, letter)
        return { row: y - 1, column: columnOf(terminal, y - 1, x - 1) }
      }) as [Omit<BufferMatch, 'length'>, Omit<BufferMatch, 'length'>]
      const length = (last.row - start.row) * terminal.cols + last.column - start.column + 1
      found.push({ ...start, length })
    }
  return found
}
