type ChangePullRequest = (projectId: string, number: number) => Promise<boolean>
/** Actions that change a pull request after asking. */
export type PullRequestDialogs = Record<'merge' | 'markReady' | 'close', ChangePullRequest>

/** Dialogs that need a component, provided by the one that renders the palette. */
export interface PaletteDialogs {
  exportSettings: () => unknown
  importSettings: () => unknown
  loadPullRequestDialogs: () => Promise<PullRequestDialogs>
}
let dialogs: PaletteDialogs | null = null

export function offerPaletteDialogs(offered: PaletteDialogs): void {
  dialogs = offered
}
export function getPaletteDialogs(): PaletteDialogs | null {
  return dialogs
}
