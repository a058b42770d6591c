import type { Project } from '@shared/contract/workspace.ts'
import type { Velmora } from '../useVelmora.ts'

/** What a branch would bring to the one that is checked out, as before a merge. */
export function compareBranch(
  store: Pick<Velmora, 'openGitRefDiffPaneInDedicatedTab'>,
  { id, path }: Pick<Project, 'id' | 'path'>,
  branch: string,
  current: string,
): unknown {
  const refs = { baseRef: current, headRef: branch, mergeBase: true }
  return store.openGitRefDiffPaneInDedicatedTab(id, path, `${current}…${branch}`, refs)
}
