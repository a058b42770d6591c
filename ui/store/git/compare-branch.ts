import type { Project } from '@shared/contract/workspace.ts'
import type { Velmora } from '../useVelmora.ts'

/** Opens a diff that shows what would change if `branch` was merged into the current branch. */
export function compareBranch(
  store: Pick<Velmora, 'openGitRefDiffPaneInDedicatedTab'>,
  { id, path }: Pick<Project, 'id' | 'path'>,
  branch: string,
  current: string,
): unknown {
  const refs = { baseRef: current, headRef: branch, mergeBase: true }
  return store.openGitRefDiffPaneInDedicatedTab(id, path, `${current}…${branch}`, refs)
}
