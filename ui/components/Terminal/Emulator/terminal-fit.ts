import type { TerminalSize } from '@shared/contract/terminals.ts'
import type { Terminal } from '@xterm/xterm'
import { type MaybeRefOrGetter, onScopeDispose, toValue, watch } from 'vue'
import { holdSelection, selectProgrammatically } from './terminal-selection.ts'

export const TERMINAL_FONT = { fontFamily: '"JetBrains Mono", ui-monospace, monospace', fontSize: 13 }
const FONT = '13px "JetBrains Mono"'

let loading: Promise<unknown> | null = null
/** Loads the terminal's font, because the widget measures its cells only once. Returns null if the font is loaded already. */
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
 * Fits a terminal to its element soon, together with all others: first every measurement, then every change. Otherwise, each
 * terminal would cause a new layout of the page.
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
/** The widget's renderer, which isn't part of its API. */
const rendererOf = (terminal: Terminal) => (terminal as unknown as WidgetCore)._core._renderService

/** Size of a cell as it is drawn; null before the widget has measured one. */
export function measureTerminalCell(terminal: Terminal): { width: number; height: number } | null {
  const { width, height } = rendererOf(terminal).dimensions.css.cell
  return width > 0 && height > 0 ? { width, height } : null
}
const SCROLLBAR = 14
/**
 * Returns how many columns and rows the terminal's element has room for; undefined if it isn't drawn. Among the blocks of a shell,
 * the list's scrollbar serves the terminal, too. No room is left for another one even before the shell's first prompt: the number
 * of columns would change with it, and lines that a running program overwrites would be wrapped.
 */
export function proposeTerminalSize(terminal: Terminal): TerminalSize | undefined {
  const cell = measureTerminalCell(terminal)
  const { element } = terminal
  if (!cell || !element?.parentElement) return undefined
  const place = getComputedStyle(element.parentElement)
  const own = getComputedStyle(element)
  const sum = (...sizes: string[]) => sizes.reduce((total, size) => total + (parseInt(size) || 0), 0)
  const bar = element.closest('.blocks-live') ? 0 : SCROLLBAR
  const width = sum(place.width) - sum(own.paddingLeft, own.paddingRight) - bar
  const height = sum(place.height) - sum(own.paddingTop, own.paddingBottom)
  const cols = Math.max(2, Math.floor(width / cell.width))
  return { cols, rows: Math.max(1, Math.floor(height / cell.height)) }
}
export function resizeTerminalGrid(terminal: Terminal, { cols, rows }: TerminalSize): void {
  if (terminal.cols === cols && terminal.rows === rows) return
  // Remove the content that was drawn for the old size, which would be visible for a moment.
  rendererOf(terminal).clear()
  // In a narrower terminal, lines take more rows. Keep more rows meanwhile, because a full terminal would drop its last ones.
  const { options, buffer } = terminal
  const { scrollback } = options
  const most = buffer.normal.length * Math.ceil(terminal.cols / cols)
  options.scrollback = Math.max(scrollback!, most)
  const selectAgain = terminal.cols === cols ? null : holdSelection(terminal)
  terminal.resize(cols, rows)
  options.scrollback = scrollback
  selectAgain?.()
  // The widget still draws a selection that was removed, so clear it again.
  const isDrawn = terminal.element?.querySelector('.xterm-selection')?.firstChild
  if (isDrawn && !terminal.hasSelection()) selectProgrammatically(terminal, () => terminal.clearSelection())
}

/** Stops the widget from drawing all rows a second time for each scrolled line, which it does even without a selection. */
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

/** A terminal behind a dialog can't be measured. Calls `refit` when the terminal can be used again. */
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
