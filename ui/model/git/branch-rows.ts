import type { GitBranch } from '@shared/contract/git.ts'
import type { PullRequestPush } from '@shared/pull-requests/checkouts.ts'

/** The commits ahead of and behind the upstream, such as "↑2 ↓1"; empty when both are equal. */
export function formatBranchTracking({
  gone,
  ahead,
  behind,
}: Pick<GitBranch, 'gone' | 'ahead' | 'behind'>): string {
  if (gone) return ''
  return [ahead && `↑${ahead}`, behind && `↓${behind}`].filter(Boolean).join(' ')
}

/** Whether the local branch has no upstream, or one that was deleted. */
export function isBranchWithoutUpstream({
  kind,
  upstream,
  gone,
}: Pick<GitBranch, 'kind' | 'upstream' | 'gone'>): boolean {
  return kind === 'local' && (!upstream || gone)
}

/** Whether a push updates the upstream. If the names differ, a push makes a new remote branch beside the upstream. */
export const isPublishedAs = (name: string, upstream: string | null | undefined): boolean =>
  !!upstream && branchNameOnRemote({ kind: 'remote', shortName: upstream }) === name

/** Label of a button that pushes the branch of a pull request. */
export const pullPushLabel = (push: PullRequestPush | null | undefined): string =>
  push === 'fork' ? 'Push to fork' : 'Push'

/** A sentence for the question before a branch is pushed under a new name: the former remote branch stays as it was. */
export function describeLeftBehind(
  upstream: string | null | undefined,
  branches: readonly Pick<GitBranch, 'kind' | 'shortName'>[] = [],
): string {
  const isThere = branches.some(({ kind, shortName }) => kind === 'remote' && shortName === upstream)
  return isThere ? ` ${upstream} stays as it was.` : ''
}

/** The branch's name without its remote. */
export function branchNameOnRemote({ kind, shortName }: Pick<GitBranch, 'kind' | 'shortName'>): string {
  return kind === 'remote' ? shortName.slice(shortName.indexOf('/') + 1) : shortName
}

/** The remote branch of a local one: its upstream, or else a remote branch of the same name at the same commit. */
export function remoteNameOf(branch: GitBranch, all: readonly GitBranch[] = []): string | null {
  if (!isBranchWithoutUpstream(branch)) return branch.upstream
  const isSame = (other: GitBranch) =>
    other.kind === 'remote' &&
    other.shortSha === branch.shortSha &&
    branchNameOnRemote(other) === branch.shortName
  return all.find(isSame)?.shortName ?? null
}

/** Says why a local branch has no branch at a remote. Null if it has one. */
export function describeMissingRemote(
  branch: GitBranch,
  all?: readonly GitBranch[],
): 'Upstream gone' | 'Unpublished' | null {
  if (branch.kind === 'remote' || remoteNameOf(branch, all)) return null
  return branch.gone ? 'Upstream gone' : 'Unpublished'
}

const timeOf = ({ updatedAt }: Pick<GitBranch, 'updatedAt'>) => Date.parse(updatedAt) || 0

/** The current branch comes first, then the most recently updated. */
export const sortBranchesCurrentFirst = <B extends Pick<GitBranch, 'current' | 'updatedAt'>>(
  branches: readonly B[],
): B[] => branches.toSorted((a, b) => Number(b.current) - Number(a.current) || timeOf(b) - timeOf(a))

export interface RemoteBranches<B = GitBranch> {
  remote: string
  branches: B[]
}

export function groupRemoteBranches<B extends Pick<GitBranch, 'kind' | 'remote' | 'shortName'>>(
  branches: readonly B[],
): RemoteBranches<B>[] {
  const groups = new Map<string, B[]>()
  for (const branch of branches) {
    const remote = branch.kind === 'remote' && (branch.remote || branch.shortName.split('/')[0])
    if (!remote) continue
    const group = groups.get(remote)
    if (group) group.push(branch)
    else groups.set(remote, [branch])
  }
  return [...groups]
    .map(([remote, own]) => ({ remote, branches: own }))
    .toSorted(
      (a, b) =>
        Number(b.remote === 'origin') - Number(a.remote === 'origin') || a.remote.localeCompare(b.remote),
    )
}
