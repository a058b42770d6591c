import type { SplitDirection } from '@shared/workspace/layout-types.ts'

/** What can be done with a pane as a whole, whatever it shows. */
export type PaneAction =
  | { type: 'rename' | 'toggleFullscreen' | 'newStackTab' | 'replacePane' | 'clearPane' | 'close' }
  | { type: 'split'; direction: SplitDirection }
  /** Null is a new workspace. */
  | { type: 'moveToTab'; tabId: string | null }
  /** For what lies over the workspace. */
  | { type: 'promoteGlance' }
  /** For the panes of a stack. */
  | { type: 'moveOutOfStack'; zone: 'right' | 'bottom' }
  | { type: 'closeOthers' | 'closeToRight' }
