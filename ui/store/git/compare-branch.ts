import type { Project } from '@shared/contract/workspace.ts'
import type { Velmora } from '../useVelmora.ts'

/** Opens the diff that a merge of `branch` into the current branch would bring. */
export function compareBranch(
  store: Pick<Velmora, 'openGitRefDiffPaneInDedicatedTab'>,
  { id, path }: Pick<Project, 'id' | 'path'>,
  branch: string,
  current: string,
): unknown {
  const refs = { baseRef: current, headRef: branch, mergeBase: true }
  return store.openGitRefDiffPaneInDedicatedTab(id, path, `${current}…${branch}`, refs)
}
