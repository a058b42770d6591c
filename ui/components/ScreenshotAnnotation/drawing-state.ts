import type { ScreenshotCapture } from '@shared/contract/screenshots.ts'
import { shallowRef } from 'vue'
import { useAnnotationHistory } from './useAnnotationHistory.ts'

/** State of the annotator. Kept outside of the component, since switching to the mobile layout mounts it again. */
export const drawing = {
  history: useAnnotationHistory(),
  capture: null as ScreenshotCapture | null,
  image: shallowRef<HTMLImageElement | null>(null),
}
