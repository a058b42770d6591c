import { onScopeDispose, type Ref, shallowRef, watch } from 'vue'
import { takeKeys } from '@/commands/shortcuts/window-keys.ts'
import { pxToSplitSize, snapSplitSize, type SplitMetrics, splitSizeToPx } from '@/model/app/split-size.ts'

const SNAP_PX = 12

interface Drag {
  /**
   * Distance from the centre of the divider to the pointer. It is kept during the drag, so that the divider doesn't jump to the
   * pointer.
   */
  offset: number
  /** Size that the panel gets when the pointer is released. */
  ghostSize: number
}
export interface SplitPanelDrag {
  drag: Readonly<Ref<Drag | null>>
  startDrag: (event: PointerEvent) => void
  /** Position of the divider's centre for a given size, in pixels from the start of the panel. */
  centerOf: (size: number) => number
}

/**
 * Lets the divider of a split panel be dragged. Meanwhile only a line follows the pointer. The panes are resized once, at the
 * end.
 */
export function useSplitPanelDrag(options: {
  metrics: () => SplitMetrics
  panel: Readonly<Ref<HTMLElement | null>>
  vertical: () => boolean
  primaryEnd: () => boolean
  size: () => number
  apply: (size: number) => void
}): SplitPanelDrag {
  const drag = shallowRef<Drag | null>(null)
  let end = () => {}

  function centerOf(size: number): number {
    const { axis, divider } = options.metrics()
    const px = splitSizeToPx(size, options.metrics())
    return options.primaryEnd() ? axis - px - divider / 2 : px + divider / 2
  }
  function pointerAt(event: PointerEvent): number {
    const box = options.panel.value!.getBoundingClientRect()
    return options.vertical() ? event.clientY - box.top : event.clientX - box.left
  }
  function sizeAt(center: number): number {
    const { axis, divider } = options.metrics()
    const inside = Math.min(axis - divider / 2, Math.max(divider / 2, center))
    const px = (options.primaryEnd() ? axis - inside : inside) - divider / 2
    return snapSplitSize(pxToSplitSize(px, options.metrics()), SNAP_PX, options.metrics())
  }

  function startDrag(event: PointerEvent): void {
    if (event.button !== 0 || options.metrics().axis <= 0) return
    event.preventDefault()
    // End an earlier drag. If the pointer was released over an embedded web page, no event was sent.
    end()
    const offset = pointerAt(event) - centerOf(options.size())
    drag.value = { offset, ghostSize: options.size() }

    const listening = new AbortController()
    const root = document.documentElement
    const { cursor, userSelect } = root.style
    root.style.cursor = options.vertical() ? 'row-resize' : 'col-resize'
    root.style.userSelect = 'none'
    end = () => {
      listening.abort()
      letKeysGo()
      Object.assign(root.style, { cursor, userSelect })
      drag.value = null
      end = () => {}
    }
    const { signal } = listening
    const on = { signal, capture: true }
    window.addEventListener(
      'pointermove',
      move => {
        if (!move.buttons) return end()
        drag.value = { offset, ghostSize: sizeAt(pointerAt(move) - offset) }
      },
      on,
    )
    window.addEventListener(
      'pointerup',
      () => {
        const size = drag.value?.ghostSize
        end()
        if (size !== undefined && size !== options.size()) options.apply(size)
      },
      on,
    )
    window.addEventListener('pointercancel', () => end(), on)
    window.addEventListener('blur', () => end(), on)
    const letKeysGo = takeKeys(key => {
      if (key.key !== 'Escape') return false
      key.preventDefault()
      end()
      return true
    })
  }
  watch(options.vertical, () => end())
  onScopeDispose(() => end())
  return { drag, startDrag, centerOf }
}
