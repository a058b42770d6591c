export type PaneHost =
  | { kind: 'workspace' }
  /** The only pane on screen, as on the phone. */
  | { kind: 'bare' }
  /** Part of another view, which decides whether the pane is active. Showing a thread here doesn't mark it as read. */
  | { kind: 'embedded'; isActive: () => boolean }
  /** Above the workspace; with `back`, above another pane. */
  | { kind: 'detached'; promoteLabel: string; promote: () => unknown; back?: () => unknown }

/** The parts of a pane's frame that depend on its host. */
export interface PaneForm {
  hasHeader: boolean
  /** The pane can be dragged, be a drop target and enter fullscreen. */
  isMovable: boolean
  takesFocus: boolean
}
export function paneForm({ kind }: PaneHost): PaneForm {
  return {
    hasHeader: kind === 'workspace' || kind === 'detached',
    isMovable: kind === 'workspace',
    takesFocus: kind !== 'embedded',
  }
}
