import type { Command } from './define.ts'
import type { AppDataChange } from './workspace.ts'

/** A picture that was saved, and doesn't belong to anything yet. */
export interface ScreenshotDraft {
  path: string
  name: string
  mimeType: string
  size: number
  width: number
  height: number
  captureMode: string
}
/** Where a picture came from. */
export type LibraryItemOrigin =
  | { kind: 'manual' }
  | { kind: 'task'; projectId: string; taskId: string; number: number }

/** Commands and events of this area. */
export interface LibraryCommands {
  save_annotated_screenshot: Command<
    { mode: 'screen'; name: string; dataBase64: string; width: number; height: number },
    ScreenshotDraft
  >
  save_library_screenshot: Command<
    { draft: ScreenshotDraft; projectId: string | null; origin: LibraryItemOrigin },
    AppDataChange
  >
}

export interface LibraryEvents {}
