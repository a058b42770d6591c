import type { TerminalSize } from '@shared/contract/terminals.ts'
import { FitAddon } from '@xterm/addon-fit'
import { Unicode11Addon } from '@xterm/addon-unicode11'
import { WebglAddon } from '@xterm/addon-webgl'
import { Terminal } from '@xterm/xterm'
import { useResizeObserver } from '@vueuse/core'
import { onScopeDispose, type ShallowRef, shallowRef, watch } from 'vue'
import { state } from '@/store/app/state.ts'
import { useTerminalTheme } from '@/store/terminals/terminal-colors.ts'
import '@xterm/xterm/css/xterm.css'

const FONT = { fontFamily: '"JetBrains Mono", ui-monospace, monospace', fontSize: 13 }

let fontReady: Promise<unknown> | undefined
/** The size of a cell is measured once, so the font must be there first. */
const loadFont = () => (fontReady ??= document.fonts.load('13px "JetBrains Mono"').catch(() => null))

let hasGraphics: boolean | undefined
/** Drawing through a graphics card that is only played by the processor would be slower than plain text. */
function canDrawFast(): boolean {
  if (hasGraphics !== undefined) return hasGraphics
  const context = document
    .createElement('canvas')
    .getContext('webgl2', { failIfMajorPerformanceCaveat: true })
  // Some browsers play the card without saying so.
  const info = context?.getExtension('WEBGL_debug_renderer_info')
  const name = info && String(context!.getParameter(info.UNMASKED_RENDERER_WEBGL))
  context?.getExtension('WEBGL_lose_context')?.loseContext()
  return (hasGraphics = !!name && !/swiftshader|llvmpipe|software/i.test(name))
}

// A page that shows a terminal later needn't wait for that answer then.
requestIdleCallback(canDrawFast)

/**
 * When it draws plain text, the widget first measures each character that it shows. Behind a shadow root the page's style
 * rules needn't be asked again every time, which makes that five times as fast.
 */
function measureApart(place: HTMLElement): void {
  const measuring = place.querySelector('.xterm-width-cache-measure-container')
  const apart = document.createElement('div')
  apart.style.cssText = 'position: absolute; width: 0; height: 0; overflow: hidden; visibility: hidden'
  measuring?.replaceWith(apart)
  if (measuring) apart.attachShadow({ mode: 'open' }).append(measuring)
}

interface WidgetOptions {
  /** Only while it is seen does the widget follow the size of its place. */
  visible: () => boolean
  onMounted: (terminal: Terminal) => void
  onFit: (size: TerminalSize) => void
}

/** One terminal widget in a place of the page, looking alike everywhere. */
export function useTerminalWidget(
  container: Readonly<ShallowRef<HTMLElement | null>>,
  { visible, onMounted, onFit }: WidgetOptions,
): { terminal: ShallowRef<Terminal | null>; fit: () => void; recreate: () => void } {
  const terminal = shallowRef<Terminal | null>(null)
  const theme = useTerminalTheme()
  let fitAddon: FitAddon | null = null
  let disposed = false

  function fit(): void {
    const widget = terminal.value
    const size = widget && visible() ? fitAddon?.proposeDimensions() : undefined
    if (!widget || !size || !(size.cols > 1) || !(size.rows > 0)) return
    if (size.cols !== widget.cols || size.rows !== widget.rows) widget.resize(size.cols, size.rows)
    onFit(size)
  }
  async function create(): Promise<void> {
    const place = container.value
    await loadFont()
    if (disposed || !place || place !== container.value || terminal.value) return
    const widget = new Terminal({
      ...FONT,
      allowProposedApi: true,
      allowTransparency: true,
      cursorBlink: true,
      cursorStyle: 'bar',
      cursorInactiveStyle: 'bar',
      minimumContrastRatio: 7,
      scrollback: state.settings.terminalScrollbackLines,
      theme: theme.value,
    })
    fitAddon = new FitAddon()
    widget.loadAddon(fitAddon)
    widget.loadAddon(new Unicode11Addon())
    widget.unicode.activeVersion = '11'
    widget.open(place)
    if (canDrawFast()) {
      const graphics = new WebglAddon()
      // The widget goes on with plain text when the card gives up.
      graphics.onContextLoss(() => graphics.dispose())
      widget.loadAddon(graphics)
    } else measureApart(place)
    terminal.value = widget
    onMounted(widget)
    fit()
  }
  function dispose(): void {
    terminal.value?.dispose()
    terminal.value = null
    fitAddon = null
  }

  watch(
    container,
    () => {
      dispose()
      void create()
    },
    { immediate: true, flush: 'post' },
  )
  watch(theme, now => terminal.value && (terminal.value.options.theme = now))
  watch(
    () => state.settings.terminalScrollbackLines,
    lines => terminal.value && (terminal.value.options.scrollback = lines),
  )
  watch(visible, isVisible => isVisible && fit(), { flush: 'post' })
  useResizeObserver(container, fit)
  onScopeDispose(() => {
    disposed = true
    dispose()
  })
  return {
    terminal,
    fit,
    recreate() {
      dispose()
      void create()
    },
  }
}
