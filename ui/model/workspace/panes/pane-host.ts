/** Where a pane stands. */
export type PaneHost =
  | { kind: 'workspace' }
  /** Alone in a place with a frame of its own, as on the phone. */
  | { kind: 'bare' }
  /** Part of another view, which says whether the person works in it. What is read there stays unread. */
  | { kind: 'embedded'; isActive: () => boolean }
  /** Over the workspace; with `back`, over another pane. */
  | { kind: 'detached'; promoteLabel: string; promote: () => unknown; back?: () => unknown }

/** What of the frame a pane has there. */
export interface PaneForm {
  hasHeader: boolean
  /** Can be dragged, be dropped on, and fill the window. */
  isMovable: boolean
  /** A press makes it the focused pane. */
  takesFocus: boolean
}
export function paneForm({ kind }: PaneHost): PaneForm {
  return {
    hasHeader: kind === 'workspace' || kind === 'detached',
    isMovable: kind === 'workspace',
    takesFocus: kind !== 'embedded',
  }
}
