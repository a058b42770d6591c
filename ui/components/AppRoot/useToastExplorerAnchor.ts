import { onScopeDispose, onUpdated, ref, watchPostEffect, type Ref, readonly } from 'vue'
import { overviewMap } from '@/store/workspace/tabs/overview-map.ts'

export interface ToastAnchor {
  center: number
  bottom: number
  width: number
}

const anchored = ref(false)
let owner: symbol | null = null

export const isToastAnchored = readonly(anchored)

/** Position of the toasts over an element: centered, and above the status messages at its bottom. */
function toastAnchorOver(box: DOMRect, statusTop: number | null, windowHeight: number): ToastAnchor | null {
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

export function useToastExplorerAnchor(element: Ref<HTMLElement | null>, when: () => boolean): void {
  // Ignore the element while the overview map is open. The map scales the page down, so all measurements would be wrong.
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
  // The observer measures after the layout. Measuring here would force an additional one.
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
