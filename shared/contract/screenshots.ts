import type { Command } from './define.ts'

export type ScreenshotCaptureMode = 'zone' | 'window' | 'screen'
/** A picture that was just taken. Its file stays for a minute. */
export interface ScreenshotCapture {
  mode: ScreenshotCaptureMode
  name: string
  path: string
  /** Zero where only the file knows it. */
  width: number
  height: number
}

/** Answered by the host, which has the display, before the backend would hear of it. */
export interface ScreenshotCommands {
  capture_screenshot: Command<
    {
      mode: ScreenshotCaptureMode
      /** The window isn't to be in the picture. */
      withoutWindow?: boolean
    },
    ScreenshotCapture
  >
}
