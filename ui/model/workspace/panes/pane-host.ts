/** Where a pane stands. */
export type PaneHost =
  | { kind: 'workspace' }
  /** Alone in a place with a frame of its own, as on the phone. */
  | { kind: 'bare' }
  /** Part of another pane, which stays the focused one. */
  | { kind: 'embedded' }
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
