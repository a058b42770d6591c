import type { SplitDirection } from '@shared/workspace/layout-types.ts'

export type PaneAction =
  | { type: 'rename' | 'toggleFullscreen' | 'newStackTab' | 'replacePane' | 'clearPane' | 'close' }
  | { type: 'split'; direction: SplitDirection }
  /** Null creates a new workspace. */
  | { type: 'moveToTab'; tabId: string | null }
  /** Only for panes shown above the workspace. */
  | { type: 'promoteGlance' }
  /** Only for panes in a stack. */
  | { type: 'moveOutOfStack'; zone: 'right' | 'bottom' }
  | { type: 'closeOthers' | 'closeToRight' }
