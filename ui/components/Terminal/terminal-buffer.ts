import type { TerminalLink } from '@shared/contract/terminals.ts'
import type { IBufferRange, ILink, Terminal } from '@xterm/xterm'
import { findLinksInText } from '@/model/terminals/terminal-links.ts'
import { cachedPathExists, checkPathsExist } from '@/store/app/path-exists-cache.ts'

/** A line as it was printed, which may go on over several rows. */
interface PrintedLine {
  text: string
  firstRow: number
}

function readLine({ buffer }: Terminal, row: number): PrintedLine {
  const rows = buffer.active
  let firstRow = row
  while (firstRow > 0 && rows.getLine(firstRow)?.isWrapped) firstRow--
  let text = ''
  for (let next = firstRow; next === firstRow || rows.getLine(next)?.isWrapped; next++)
    text += rows.getLine(next)?.translateToString(!rows.getLine(next + 1)?.isWrapped) ?? ''
  return { text, firstRow }
}
export function* readLines(terminal: Terminal, start = 0): Generator<PrintedLine> {
  const rows = terminal.buffer.active
  for (let row = start; row < rows.length; row++)
    if (row === start || !rows.getLine(row)?.isWrapped) yield readLine(terminal, row)
}

/** Columns are counted from one; wide characters may shift a link by their number, never off its line. */
function toRange({ cols }: Terminal, { firstRow }: PrintedLine, start: number, end: number): IBufferRange {
  const at = (offset: number) => ({ x: (offset % cols) + 1, y: firstRow + Math.floor(offset / cols) + 1 })
  return { start: at(start), end: at(end - 1) }
}

/** Of the files in a text only those that exist are links. */
async function findExistingLinks(text: string, cwd: string): Promise<ReturnType<typeof findLinksInText>> {
  const links = findLinksInText(text, cwd)
  const paths = links.flatMap(({ link }) => (link.kind === 'file' ? [link.path] : []))
  if (paths.length) await checkPathsExist(cwd, paths)
  return links.filter(({ link }) => link.kind === 'url' || cachedPathExists(cwd, link.path) === true)
}

interface LinkHandlers {
  cwd: () => string
  open: (link: TerminalLink, event: MouseEvent) => void
  hover: (link: TerminalLink | null) => void
}

/** Links are looked for where the pointer is, not in everything that was ever printed. */
export function installTerminalLinks(terminal: Terminal, { cwd, open, hover }: LinkHandlers): void {
  terminal.registerLinkProvider({
    provideLinks(row, answer) {
      const line = readLine(terminal, row - 1)
      findExistingLinks(line.text, cwd()).then(
        found => {
          const links = found.map(({ start, end, link }): ILink => ({
            text: line.text.slice(start, end),
            range: toRange(terminal, line, start, end),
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
    activate: (event, url) => open({ kind: 'url', url }, event),
    hover: (_, url) => hover({ kind: 'url', url }),
    leave: () => hover(null),
    // Only these may leave the terminal.
    allowNonHttpProtocols: false,
  }
}

/** Every link in the widget from a row on, the newest first. */
export async function collectTerminalLinks(
  terminal: Terminal,
  cwd: string,
  start: number,
): Promise<TerminalLink[]> {
  const text = [...readLines(terminal, start)].map(line => line.text).join('\n')
  const links = (await findExistingLinks(text, cwd)).map(({ link }) => link).toReversed()
  const unique = new Map(links.map(link => [JSON.stringify(link), link]))
  return [...unique.values()]
}

/** Where a pattern stands in the widget, the oldest first. */
export function findInTerminal(
  terminal: Terminal,
  pattern: RegExp,
): { row: number; column: number; length: number }[] {
  const found: { row: number; column: number; length: number }[] = []
  for (const line of readLines(terminal))
    for (const { index, 0: match } of line.text.matchAll(pattern))
      found.push({
        row: line.firstRow + Math.floor(index / terminal.cols),
        column: index % terminal.cols,
        length: match.length,
      })
  return found
}
