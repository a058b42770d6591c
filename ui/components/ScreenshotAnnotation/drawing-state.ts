import type { ScreenshotCapture } from '@shared/contract/screenshots.ts'
import { shallowRef } from 'vue'
import { useAnnotationHistory } from './useAnnotationHistory.ts'

/** State of the annotator. It is outside of the component, which is created again when the window changes to the phone layout. */
export const drawing = {
  history: useAnnotationHistory(),
  capture: null as ScreenshotCapture | null,
  image: shallowRef<HTMLImageElement | null>(null),
}
