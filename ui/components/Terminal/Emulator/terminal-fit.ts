import type { TerminalSize } from '@shared/contract/terminals.ts'
import type { Terminal } from '@xterm/xterm'
import { type MaybeRefOrGetter, onScopeDispose, toValue, watch } from 'vue'
import { holdSelection, selectProgrammatically } from './terminal-selection.ts'

export const TERMINAL_FONT = { fontFamily: '"JetBrains Mono", ui-monospace, monospace', fontSize: 13 }
const FONT = '13px "JetBrains Mono"'

let loading: Promise<unknown> | null = null
/** The size of a cell is measured once, so the font must be there first. Null when it is. */
export function ensureTerminalFontLoaded(): Promise<unknown> | null {
  if (document.fonts.check(FONT)) return null
  return (loading ??= document.fonts
    .load(FONT)
    .catch(() => null)
    .finally(() => (loading = null)))
}

interface FitJob<T> {
  read: () => T
  write: (value: T) => void
}
const jobs = new Map<object, FitJob<unknown>>()

/**
 * Fits a terminal to its place soon, together with all others: first every measurement, then every change, else each
 * would make the page lay itself out anew.
 */
export function scheduleTerminalFit<T>(terminal: object, job: FitJob<T>): void {
  if (!jobs.size) queueMicrotask(fitAll)
  jobs.set(terminal, job as FitJob<unknown>)
}
function fitAll(): void {
  const all = [...jobs.values()]
  jobs.clear()
  const failures: unknown[] = []
  const attempt = (work: () => void) => {
    try {
      work()
    } catch (error) {
      failures.push(error)
    }
  }
  const changes: (() => void)[] = []
  for (const { read, write } of all)
    attempt(() => {
      const value = read()
      changes.push(() => write(value))
    })
  for (const change of changes) attempt(change)
  if (failures.length) throw failures[0]
}

interface WidgetCore {
  _core: {
    _renderService: {
      clear: () => void
      handleSelectionChanged: (...selection: [start?: unknown, end?: unknown, isBlock?: boolean]) => void
      dimensions: { css: { cell: { width: number; height: number } } }
    }
  }
}
/** The widget's own knowledge, which it doesn't offer. */
const rendererOf = (terminal: Terminal) => (terminal as unknown as WidgetCore)._core._renderService

/** A cell as it is drawn; null before the widget has measured one. */
export function measureTerminalCell(terminal: Terminal): { width: number; height: number } | null {
  const { width, height } = rendererOf(terminal).dimensions.css.cell
  return width > 0 && height > 0 ? { width, height } : null
}
export function resizeTerminalGrid(terminal: Terminal, { cols, rows }: TerminalSize): void {
  if (terminal.cols === cols && terminal.rows === rows) return
  // What was drawn for the old size would show for a moment.
  rendererOf(terminal).clear()
  // Lines break into more when a terminal becomes narrower, and a full one would forget its last ones for them.
  const { options, buffer } = terminal
  const { scrollback } = options
  const most = buffer.normal.length * Math.ceil(terminal.cols / cols)
  options.scrollback = Math.max(scrollback!, most)
  const selectAgain = terminal.cols === cols ? null : holdSelection(terminal)
  terminal.resize(cols, rows)
  options.scrollback = scrollback
  selectAgain?.()
  // The widget draws the last selection again, though it is gone.
  const isDrawn = terminal.element?.querySelector('.xterm-selection')?.firstChild
  if (isDrawn && !terminal.hasSelection()) selectProgrammatically(terminal, () => terminal.clearSelection())
}

/**
 * A program that is to fill the screen has only written lines so far, such as a question before it begins: for another size it
 * would ask a second time, somewhere else.
 */
export function isAskingFirst({ buffer: { active }, element, rows }: Terminal): boolean {
  // Room may be made for it before the widget has come that far.
  if (active.type !== 'alternate') return !!element?.closest('[data-takeover-host]')
  const lineAt = (row: number) => active.getLine(active.baseY + row)!
  const isBlank = (row: number) =>
    !lineAt(row).translateToString(true) && lineAt(row).getCell(0)!.isBgDefault()
  if (isBlank(rows - 1) && isBlank(rows - 2)) return true
  if (active.cursorY < rows - 1) return false
  // Lines may come from below, too. What has drawn itself ends with a bar in a colour of its own, or a sign.
  const text = lineAt(rows - 1)
    .translateToString(false, 0, active.cursorX)
    .trimEnd()
  const isSentence = /\p{L}{2}/u.test(text)
  if ([0, 1, 2].every(isBlank)) return isSentence || !text
  const end = lineAt(rows - 1).getCell(text.length - 1)
  return isSentence && end !== undefined && !end.isInverse() && end.isBgDefault()
}

/** With each scrolled line the widget would draw all its rows a second time, for a selection that nobody has made. */
export function drawOnlySelections(terminal: Terminal): void {
  const renderer = rendererOf(terminal)
  const draw = renderer.handleSelectionChanged.bind(renderer)
  const shown = terminal.element!.getElementsByClassName('xterm-selection')
  let wasSelected = false
  renderer.handleSelectionChanged = (...selection) => {
    const isSelected = !!selection[0]
    if (isSelected || wasSelected || shown[0]?.firstChild) draw(...selection)
    wasSelected = isSelected
  }
}

export const isInert = (element: Element) => element.closest('[inert]') !== null

/** A terminal behind a dialog measures nothing; it is fitted once it can be used again. */
export function refitOnAncestorChange(
  element: MaybeRefOrGetter<HTMLElement | null>,
  refit: () => void,
): void {
  const observer = new MutationObserver(() => {
    const now = toValue(element)
    if (now && !isInert(now)) refit()
  })
  watch(
    () => toValue(element),
    now => {
      observer.disconnect()
      for (let node: Element | null = now; node; node = node.parentElement)
        observer.observe(node, { attributeFilter: ['inert'] })
    },
    { immediate: true, flush: 'post' },
  )
  onScopeDispose(() => observer.disconnect())
}
