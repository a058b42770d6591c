import { useLibraryPaneHandles } from '../library-handles.ts'
import { forwardVerbs, type ShortcutHandlerGroup } from './types.ts'

export const createLibraryShortcutHandlers: ShortcutHandlerGroup = (_store, target) =>
  forwardVerbs(target, useLibraryPaneHandles(), {
    copyImage: 'copyLibraryScreenshotImage',
    saveAs: 'saveLibraryScreenshotAs',
  })
