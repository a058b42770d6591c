import type { TerminalSize } from '@shared/contract/terminals.ts'
import { limitCounts } from '@shared/terminals/limit-counts.ts'
import { Unicode11Addon } from '@xterm/addon-unicode11'
import { WebglAddon } from '@xterm/addon-webgl'
import { Terminal } from '@xterm/xterm'
import { useEventListener, useResizeObserver } from '@vueuse/core'
import {
  computed,
  type MaybeRefOrGetter,
  onScopeDispose,
  type Ref,
  type ShallowRef,
  shallowRef,
  toValue,
  watch,
} from 'vue'
import { LANDED_TEXT } from '@/commands/shortcuts/landing.ts'
import { state } from '@/store/app/state.ts'
import { useTerminalTheme } from '@/store/terminals/terminal-colors.ts'
import { pasteIntoTerminal } from './terminal-clipboard-keys.ts'
import { createOutputQueue, type OutputQueue } from './output-turns.ts'
import { canDrawFast, keepStyleSheets, measureApart, moveScrollBarOnce } from './terminal-drawing.ts'
import { blinkCursor } from './terminal-cursor.ts'
import {
  drawOnlySelections,
  ensureTerminalFontLoaded,
  isInert,
  measureTerminalCell,
  proposeTerminalSize,
  refitOnAncestorChange,
  resizeTerminalGrid,
  scheduleTerminalFit,
  TERMINAL_FONT,
} from './terminal-fit.ts'
import '@xterm/xterm/css/xterm.css'
import './terminal-widget.css'

export interface TerminalWidgetOptions {
  container: Readonly<Ref<HTMLElement | null>>
  scrollback: MaybeRefOrGetter<number>
  /** The terminal follows the size of its element only while this returns true. */
  fitGate?: () => boolean
  readOnly?: boolean
  hasEnded?: () => boolean
  /** Whether lines end with only a line feed, as in logs. */
  convertEol?: boolean
  /** Receives typed text, and the widget's replies to queries of programs. */
  onData?: (text: string) => void
  /** Returns true if the key was handled, so that the program must not get it. */
  onKeyEvent?: (event: KeyboardEvent, terminal: Terminal) => boolean
  onWriteParsed?: (terminal: Terminal) => void
  onMounted?: (terminal: Terminal) => void
  onDisposed?: () => void
  /** The size for which the program prints its output, if another window or device decides about it. */
  foreignSize?: () => TerminalSize | null
  /** Called after each measurement, even if the size is unchanged. `size` is what the element has room for. */
  onFit?: (size: TerminalSize) => void
}
export interface TerminalWidgetHost {
  terminal: ShallowRef<Terminal | null>
  size: ShallowRef<TerminalSize | null>
  fit: () => void
  focus: () => boolean
  /** `done` is called when the widget has processed the bytes. */
  writeBytes: (bytes: Uint8Array, done: () => void) => void
  reset: () => void
  /** Replaces the terminal widget, because it no longer responds. */
  recreate: () => void
}

export function useTerminalWidgetHost(options: TerminalWidgetOptions): TerminalWidgetHost {
  const { container, readOnly = false } = options
  const terminal = shallowRef<Terminal | null>(null)
  const size = shallowRef<TerminalSize | null>(null)
  const colors = useTerminalTheme()
  /** Colors of the terminal. After the program's end, they hide the cursor, which would look as if input were expected. */
  const theme = computed(() =>
    options.hasEnded?.() ? { ...colors.value, cursor: '#00000000' } : colors.value,
  )
  let queue: OutputQueue | null = null
  let isOver = false
  let isFitting = false
  let room: { width: number; height: number } | null = null
  let lastFit: string | null = null
  let fitting: TerminalSize | null = null

  const canFit = (widget: Terminal) =>
    widget === terminal.value &&
    (options.fitGate?.() ?? true) &&
    container.value !== null &&
    !isInert(container.value)
  /** All values that a fit depends on; null while one of them is unknown. */
  function fitKey(widget: Terminal): string | null {
    const cell = measureTerminalCell(widget)
    if (!room || !cell) return null
    const { cols, rows } = options.foreignSize?.() ?? widget
    return [room.width, room.height, cell.width, cell.height, widget.cols, widget.rows, cols, rows].join()
  }
  function report(widget: Terminal): void {
    const { cols, rows } = widget
    if (size.value?.cols !== cols || size.value.rows !== rows) size.value = { cols, rows }
    options.onFit?.(fitting ?? { cols, rows })
  }
  function fit(): void {
    const widget = terminal.value
    if (!widget || isFitting || !canFit(widget)) return
    const key = fitKey(widget)
    if (key !== null && key === lastFit) return report(widget)
    isFitting = true
    scheduleTerminalFit(widget, {
      read() {
        isFitting = false
        // An element that was just shown again may have no height yet. Shrinking to one row would lose the lines above it.
        const hasRoom = canFit(widget) && container.value!.clientHeight > 0
        return hasRoom ? proposeTerminalSize(widget) : undefined
      },
      write(proposed) {
        if (!proposed || !(proposed.cols > 1) || !(proposed.rows > 0) || !canFit(widget)) return
        const foreign = options.foreignSize?.() ?? null
        container.value!.toggleAttribute('data-foreign-size', foreign !== null)
        fitting = foreign && { cols: proposed.cols, rows: proposed.rows }
        resizeTerminalGrid(widget, foreign ?? proposed)
        lastFit = fitKey(widget)
        report(widget)
      },
    })
  }

  async function create(): Promise<void> {
    const place = container.value
    const loading = ensureTerminalFontLoaded()
    if (loading) await loading
    if (isOver || !place || place !== container.value || terminal.value) return
    const widget = new Terminal({
      ...TERMINAL_FONT,
      allowProposedApi: true,
      allowTransparency: true,
      convertEol: options.convertEol ?? false,
      cursorBlink: !readOnly,
      cursorStyle: 'bar',
      cursorInactiveStyle: 'bar',
      disableStdin: readOnly,
      logLevel: 'off',
      minimumContrastRatio: 7,
      screenReaderMode: state.settings.terminalScreenReader,
      scrollback: toValue(options.scrollback),
      // Ctrl+L moves the lines of the screen into the scrollback instead of deleting them.
      scrollOnEraseInDisplay: true,
      theme: theme.value,
    })
    limitCounts(widget)
    queue = createOutputQueue(widget)
    widget.loadAddon(new Unicode11Addon())
    widget.unicode.activeVersion = '11'
    widget.open(place)
    if (canDrawFast()) {
      const graphics = new WebglAddon()
      // If the graphics card fails, the widget continues to draw as HTML.
      graphics.onContextLoss(() => graphics.dispose())
      widget.loadAddon(graphics)
    } else {
      keepStyleSheets(place)
      measureApart(widget, place)
      drawOnlySelections(widget)
    }
    moveScrollBarOnce(widget)
    if (!readOnly) blinkCursor(widget, place)
    widget.buffer.onBufferChange(({ type }) =>
      place.toggleAttribute('data-fills-screen', type === 'alternate'),
    )
    const { onData, onKeyEvent, onWriteParsed } = options
    if (onData) {
      widget.onData(onData)
      widget.onBinary(onData)
    }
    if (onKeyEvent) widget.attachCustomKeyEventHandler(event => !onKeyEvent(event, widget))
    widget.onWriteParsed(() => onWriteParsed?.(widget))
    terminal.value = widget
    options.onMounted?.(widget)
    fit()
  }
  function dispose(): void {
    if (!terminal.value) return
    queue?.leave()
    terminal.value.dispose()
    terminal.value = queue = null
    size.value = lastFit = null
    isFitting = false
    options.onDisposed?.()
  }
  function recreate(): void {
    dispose()
    void create()
  }
  /** Pastes without control characters, which the widget itself would paste, too. */
  function paste(event: ClipboardEvent): void {
    event.preventDefault()
    event.stopPropagation()
    const widget = terminal.value
    if (readOnly || !widget || !event.clipboardData) return
    const text = event.clipboardData.getData('text/plain')
    if (text) void pasteIntoTerminal(widget, text)
    // A program that accepts pictures reads the clipboard itself when it gets Ctrl+V.
    else if (event.clipboardData.files.length) widget.input('\x16')
  }

  // The widget itself can't be scrolled with a finger.
  let fingerY = 0
  useEventListener(container, 'touchstart', ({ touches }) => (fingerY = touches[0]!.clientY), {
    passive: true,
  })
  useEventListener(
    container,
    'touchmove',
    event => {
      const cell = terminal.value && measureTerminalCell(terminal.value)
      if (!cell) return
      event.preventDefault()
      const rows = Math.trunc((fingerY - event.touches[0]!.clientY) / cell.height)
      fingerY -= rows * cell.height
      terminal.value!.scrollLines(rows)
    },
    { passive: false },
  )
  useEventListener(container, LANDED_TEXT, event => {
    event.preventDefault()
    terminal.value?.input((event as CustomEvent<string>).detail.replaceAll('\n', '\r'))
  })
  watch(
    container,
    (place, _, onCleanup) => {
      room = null
      place?.addEventListener('paste', paste, true)
      onCleanup(() => place?.removeEventListener('paste', paste, true))
      recreate()
    },
    { immediate: true, flush: 'post' },
  )
  watch(theme, now => {
    lastFit = null
    if (terminal.value) terminal.value.options.theme = now
  })
  watch(
    () => state.settings.terminalScreenReader,
    wanted => {
      if (terminal.value) terminal.value.options.screenReaderMode = wanted
    },
  )
  watch(
    () => toValue(options.scrollback),
    lines => {
      lastFit = null
      if (terminal.value) terminal.value.options.scrollback = lines
    },
  )
  useResizeObserver(container, ([entry]) => {
    const { width, height } = entry!.contentRect
    room = { width, height }
    fit()
  })
  refitOnAncestorChange(container, fit)
  onScopeDispose(() => {
    isOver = true
    dispose()
  })
  return {
    terminal,
    size,
    fit,
    focus() {
      terminal.value?.focus()
      return terminal.value !== null
    },
    writeBytes: (bytes, done) => (queue ? queue.write(bytes, done) : done()),
    reset() {
      queue?.clear()
      terminal.value?.reset()
    },
    recreate,
  }
}
