import type { PullRequestId } from '@shared/pull-requests/pull-request-id.ts'

type ChangePullRequest = (projectId: string, pullId: PullRequestId) => Promise<boolean>
/** Functions that change a pull request after asking for confirmation. */
export type PullRequestDialogs = Record<'merge' | 'markReady' | 'close', ChangePullRequest>

/** Functions that open dialogs. They need a component, so the component that renders the palette provides them. */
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
