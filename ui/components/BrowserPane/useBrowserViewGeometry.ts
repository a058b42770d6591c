import { useResizeObserver } from '@vueuse/core'
import { nextTick, onScopeDispose, shallowRef, watch } from 'vue'
import { usePaneDataVisibility } from '@/components/Common/Panes/usePaneDataVisibility.ts'
import { usePaneScope } from '@/components/Common/Panes/pane-scope.ts'
import { usePaneShell } from '@/components/Workspace/Panes/pane-shell.ts'
import { computeViewportCornerRadii } from '@/model/browser-views/corner-radii.ts'
import { getBrowserViewEntry, UNSEEN } from '@/store/browser-views/browser-views.ts'
import { useVelmora } from '@/store/useVelmora.ts'

const OVERLAYS =
  '.velmora-inbox-overlay, .velmora-glance-overlay, .velmora-settings-view, .velmora-fullscreen-pane'
/** The z-index of web pages: above panes, but below the borders of panes and everything that floats. */
const USUAL_LEVEL = 5

function getOverlayZIndex(element: HTMLElement): number {
  const overlay = element.closest(OVERLAYS)
  const level = overlay ? Number.parseInt(getComputedStyle(overlay).zIndex, 10) : Number.NaN
  return Number.isNaN(level) ? USUAL_LEVEL : level + 1
}
/** The focused web page that was just hidden. If its pane was only moved, the page gets the focus back in the same tick. */
let leftPage: HTMLElement | null = null

/** Radii of the rounded corners at the bottom, where the page would be cut off by an element around it. */
function radiiOf(element: HTMLElement): { left: number; right: number } {
  for (let frame = element.parentElement; frame; frame = frame.parentElement) {
    const { borderBottomLeftRadius, borderBottomRightRadius, borderBottomWidth, overflowX } =
      getComputedStyle(frame)
    const [left, right] = [borderBottomLeftRadius, borderBottomRightRadius].map(Number.parseFloat)
    if (overflowX === 'visible' || !(left || right)) continue
    const border = Number.parseFloat(borderBottomWidth) || 0
    const [inner, outer] = [element.getBoundingClientRect(), frame.getBoundingClientRect()]
    const at = (radius = 0) =>
      computeViewportCornerRadii(inner, {
        left: outer.left,
        right: outer.right,
        bottom: outer.bottom,
        border,
        radius,
      })
    return { left: at(left).left, right: at(right).right }
  }
  return { left: 0, right: 0 }
}

/**
 * Positions a web page over its pane's placeholder with CSS anchors, so that nothing is measured while panes move. A hidden page
 * keeps its size and is only rendered for screenshots.
 */
export function useBrowserViewGeometry(options: {
  browserId: () => string
  element: () => HTMLElement | null
  visible: () => boolean
  dragging: () => boolean
}): void {
  const { state } = useVelmora()
  const shell = usePaneShell()
  const scope = usePaneScope()
  const isUncovered = usePaneDataVisibility()
  /** Whether the page is visible. It is hidden below an overlay in its pane, which it would cover, but not behind a glance. */
  const isVisible = () =>
    options.visible() &&
    (scope?.host.kind === 'workspace'
      ? !state.paneOverlays.some(({ hostPaneId }) => hostPaneId === scope.paneId)
      : isUncovered.value)
  /** Last visible size. With another size, a hidden page would lose its scroll position. */
  let size = {}
  const wrapperOf = (id: string) => getBrowserViewEntry(id)?.wrapper
  const measured = shallowRef({ level: USUAL_LEVEL, opacity: '', left: 0, right: 0 })
  function measure(): void {
    const element = options.element()
    if (!element?.checkVisibility()) return
    size = { width: `${element.offsetWidth}px`, height: `${element.offsetHeight}px` }
    // The page gets its size before it appears. If both happened at once on a busy computer, the browser would sometimes send it no
    // clicks until the next resize.
    const wrapper = wrapperOf(options.browserId())
    if (wrapper?.style.clipPath) Object.assign(wrapper.style, size)
    // The page isn't inside of its pane, so copy the dimming of inactive panes.
    const opacity = getComputedStyle(element).getPropertyValue('--workspace-pane-opacity')
    const next = { level: getOverlayZIndex(element), opacity, ...radiiOf(element) }
    if (JSON.stringify(next) !== JSON.stringify(measured.value)) measured.value = next
  }
  useResizeObserver(options.element, measure)
  watch(
    [options.dragging, () => scope?.active, () => state.settings.inactivePaneOpacity],
    () => nextTick(measure),
    {
      flush: 'post',
    },
  )

  function hide(wrapper: HTMLElement | undefined): void {
    if (!wrapper || wrapper.style.clipPath) return
    // A hidden page must not receive keys. If its pane was only moved, the page gets the focus back at once.
    const { activeElement } = document
    if (activeElement instanceof HTMLElement && wrapper.contains(activeElement)) {
      activeElement.blur()
      leftPage = activeElement
      setTimeout(() => (leftPage = null))
    }
    Object.assign(wrapper.style, {
      ...size,
      positionAnchor: '',
      left: '0',
      top: '0',
      clipPath: UNSEEN,
      pointerEvents: 'none',
      zIndex: '-1',
    })
  }

  watch(
    () => [wrapperOf(options.browserId()), isVisible()] as const,
    ([wrapper, isVisible], _, onCleanup) => {
      if (!wrapper || !isVisible) return hide(wrapper)
      onCleanup(() => hide(wrapper))
    },
    { flush: 'sync', immediate: true },
  )
  watch(
    () => {
      const [wrapper, element] = [wrapperOf(options.browserId()), options.element()]
      return wrapper && element && isVisible()
        ? ([wrapper, element, options.dragging(), measured.value] as const)
        : null
    },
    place => {
      if (!place) return
      const [wrapper, element, isDragging, corners] = place
      const { level, opacity } = corners
      const anchor = `--view-${options.browserId().replace(/[^\w-]/g, '-')}`
      element.style.setProperty('anchor-name', anchor)
      Object.assign(wrapper.style, {
        positionAnchor: anchor,
        left: 'anchor(left)',
        top: 'anchor(top)',
        width: 'anchor-size(width)',
        height: 'anchor-size(height)',
        clipPath: '',
        overflow: 'hidden',
        borderRadius: `0 0 ${corners.right}px ${corners.left}px`,
        pointerEvents: isDragging ? 'none' : 'auto',
        opacity: isDragging ? '0.3' : opacity,
        zIndex: String(level),
      })
      if (leftPage && wrapper.contains(leftPage)) leftPage.focus({ preventScroll: true })
    },
    { flush: 'post', immediate: true },
  )
  watch(
    () => wrapperOf(options.browserId()),
    (wrapper, _, onCleanup) => {
      const unbind = wrapper && shell?.bindGuestSurface(wrapper)
      if (unbind) onCleanup(unbind)
    },
    { immediate: true },
  )
  onScopeDispose(() => hide(wrapperOf(options.browserId())))
}
