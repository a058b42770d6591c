import { previewFrame } from '@/store/app/layout-mode.ts'

export interface ViewportBox {
  left: number
  width: number
  top: number
  bottom: number
}
/** The visible part of the page. A phone's keyboard may cover the rest. */
export function visibleViewportBox(): ViewportBox {
  if (previewFrame.value) return previewFrame.value.getBoundingClientRect()
  const { innerHeight, innerWidth: width, visualViewport: seen } = window
  return seen
    ? { left: 0, width, top: seen.offsetTop, bottom: seen.offsetTop + seen.height }
    : { left: 0, width, top: 0, bottom: innerHeight }
}
