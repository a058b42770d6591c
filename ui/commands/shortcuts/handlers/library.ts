import { useLibraryPaneHandles } from '../library-handles.ts'
import { forwardVerbs, type ShortcutHandlerGroup } from './types.ts'

/** Commands for the selected screenshot in the active pane. */
export const createLibraryShortcutHandlers: ShortcutHandlerGroup = (_store, target) =>
  forwardVerbs(target, useLibraryPaneHandles(), {
    copyImage: 'copyLibraryScreenshotImage',
    saveAs: 'saveLibraryScreenshotAs',
  })
