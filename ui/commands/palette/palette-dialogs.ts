type ChangePullRequest = (projectId: string, number: number) => Promise<boolean>
/** What changes a pull request, with the questions that belong to it. */
export type PullRequestDialogs = Record<'merge' | 'markReady' | 'close', ChangePullRequest>

/** Dialogs that only a component can open; the one that shows the palette hands them over. */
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
