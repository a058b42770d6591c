import { useEventListener } from '@vueuse/core'
import type { WindowChrome } from '@/components/Common/Window/useWindowChrome.ts'
import { getDesktopWindowBridge, isNoDragElement } from '@/settings/window-controls.ts'

/** Distance in pixels after which a press becomes a drag. */
const SLACK = 4

/**
 * Moves the window by its title bars. The browser's own drag regions would open the browser's context menu. Dragging to the top
 * of the screen maximizes the window, as the desktop does.
 */
export function useWindowDrag({ isMaximized, isFullscreen, handleToggleMaximize }: WindowChrome): void {
  if (!getDesktopWindowBridge()?.frame.movedByPage) return
  document.documentElement.dataset.movedByPage = ''

  let drag: { region: Element; x: number; y: number; isMoving: boolean } | null = null
  useEventListener(document, 'pointerdown', event => {
    const region = event.target instanceof Element ? event.target.closest('.app-drag-region') : null
    if (event.button !== 0 || !region || isNoDragElement(event.target)) return
    if (event.defaultPrevented || isFullscreen.value) return
    drag = { region, x: event.screenX - screenX, y: event.screenY - screenY, isMoving: false }
  })
  useEventListener(document, 'pointermove', async event => {
    if (!drag) return
    const { region, x, y } = drag
    if (!drag.isMoving) {
      if (Math.hypot(event.screenX - screenX - x, event.screenY - screenY - y) < SLACK) return
      drag.isMoving = true
      // Capture the pointer only now, because a double click would otherwise get another target.
      region.setPointerCapture(event.pointerId)
      // Dragging a maximized window restores its smaller size. Keep the same part of it below the pointer.
      const share = x / outerWidth
      if (isMaximized.value) {
        await handleToggleMaximize()
        if (drag) drag.x = share * outerWidth
      }
    }
    if (drag && !isMaximized.value) moveTo(event.screenX - drag.x, event.screenY - y)
  })
  useEventListener(document, ['pointerup', 'pointercancel'], event => {
    const { availTop = 0 } = screen as Screen & { availTop?: number }
    if (drag?.isMoving && event.screenY <= availTop && !isMaximized.value) void handleToggleMaximize()
    drag = null
  })
}
