import { previewFrame } from '@/store/app/layout-mode.ts'

export interface ViewportBox {
  left: number
  width: number
  top: number
  bottom: number
}
/** What of the page can be seen, also while a phone's keyboard covers a part of it. */
export function visibleViewportBox(): ViewportBox {
  if (previewFrame.value) return previewFrame.value.getBoundingClientRect()
  const { innerHeight, innerWidth: width, visualViewport: seen } = window
  return seen
    ? { left: 0, width, top: seen.offsetTop, bottom: seen.offsetTop + seen.height }
    : { left: 0, width, top: 0, bottom: innerHeight }
}
