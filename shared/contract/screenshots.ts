import type { Command } from './define.ts'

export type ScreenshotCaptureMode = 'zone' | 'window' | 'screen'
/** A new screenshot. Its file is deleted after a minute. */
export interface ScreenshotCapture {
  mode: ScreenshotCaptureMode
  name: string
  path: string
  /** Zero if unknown. */
  width: number
  height: number
}

/** Handled by the desktop host, not by the backend. */
export interface ScreenshotCommands {
  capture_screenshot: Command<
    {
      mode: ScreenshotCaptureMode
      /** Hides Orvo's window while the picture is taken. */
      withoutWindow?: boolean
    },
    ScreenshotCapture
  >
}
