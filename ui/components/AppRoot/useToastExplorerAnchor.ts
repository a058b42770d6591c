import { onScopeDispose, onUpdated, ref, watchPostEffect, type Ref, readonly } from 'vue'
import { overviewMap } from '@/store/workspace/tabs/overview-map.ts'

export interface ToastAnchor {
  center: number
  bottom: number
  width: number
}

const anchored = ref(false)
let owner: symbol | null = null

/** Whether the toaster stands over the explorer column. */
export const isToastAnchored = readonly(anchored)

/** Where the toaster stands over an element: centred, above what already stands at its foot. */
export function toastAnchorOver(
  box: DOMRect,
  statusTop: number | null,
  windowHeight: number,
): ToastAnchor | null {
  if (box.width <= 0 || box.height <= 0) return null
  return {
    center: box.left + box.width / 2,
    bottom: windowHeight - (statusTop ?? box.bottom - 8),
    width: Math.min(576, box.width - 16),
  }
}

function setProperty(name: string, value: number | null): void {
  const { style } = document.documentElement
  const text = value === null ? '' : `${value}px`
  if (style.getPropertyValue(name) === text) return
  if (text) style.setProperty(name, text)
  else style.removeProperty(name)
}

function apply(anchor: ToastAnchor | null): void {
  anchored.value = anchor !== null
  setProperty('--app-toast-center', anchor?.center ?? null)
  setProperty('--app-toast-bottom', anchor?.bottom ?? null)
  setProperty('--app-toast-width', anchor?.width ?? null)
}

/** Lets the toaster stand over `element` while `when` holds. */
export function useToastExplorerAnchor(element: Ref<HTMLElement | null>, when: () => boolean): void {
  // Below the overview map the page is drawn small, and so would be what is measured.
  const isPlace = () => when() && !overviewMap.open
  const self = Symbol('toast anchor')
  function release(): void {
    if (owner !== self) return
    owner = null
    apply(null)
  }
  function place(): void {
    if (!element.value || !isPlace()) return release()
    const status = element.value.querySelector('[data-system-status-toasts]')
    const statusBox = status?.getBoundingClientRect()
    owner = self
    apply(
      toastAnchorOver(
        element.value.getBoundingClientRect(),
        statusBox?.height ? statusBox.top : null,
        window.innerHeight,
      ),
    )
  }
  onUpdated(place)
  const observer = new ResizeObserver(place)
  // The observer reports first once the window is laid out; to measure here would lay out a half-made one.
  watchPostEffect(() => {
    observer.disconnect()
    if (element.value && isPlace()) observer.observe(element.value)
    else release()
  })
  onScopeDispose(() => {
    observer.disconnect()
    release()
  })
}
