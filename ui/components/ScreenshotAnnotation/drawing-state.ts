import type { ScreenshotCapture } from '@shared/contract/screenshots.ts'
import { shallowRef } from 'vue'
import { useAnnotationHistory } from './useAnnotationHistory.ts'

/** What is drawn on which picture. A window that becomes narrow builds its dialogs anew, and nothing of it may be lost. */
export const drawing = {
  history: useAnnotationHistory(),
  capture: null as ScreenshotCapture | null,
  image: shallowRef<HTMLImageElement | null>(null),
}
