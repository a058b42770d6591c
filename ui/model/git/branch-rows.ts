import type { GitBranch } from '@shared/contract/git.ts'

/** How far a branch and its upstream are apart; empty when they aren't. */
export function formatBranchTracking({
  gone,
  ahead,
  behind,
}: Pick<GitBranch, 'gone' | 'ahead' | 'behind'>): string {
  if (gone) return ''
  return [ahead && `↑${ahead}`, behind && `↓${behind}`].filter(Boolean).join(' ')
}

/** Whether the branch exists nowhere else, or no more. */
export function isBranchWithoutUpstream({
  kind,
  upstream,
  gone,
}: Pick<GitBranch, 'kind' | 'upstream' | 'gone'>): boolean {
  return kind === 'local' && (!upstream || gone)
}

/** Whether a push reaches what the branch follows. By another name it makes a new branch at the remote, beside the old one. */
export const isPublishedAs = (name: string, upstream: string | null | undefined): boolean =>
  !!upstream && branchNameOnRemote({ kind: 'remote', shortName: upstream }) === name

/** Said of a branch at a remote when what followed it was published by another name. */
export function describeLeftBehind(
  upstream: string | null | undefined,
  branches: readonly Pick<GitBranch, 'kind' | 'shortName'>[] = [],
): string {
  const isThere = branches.some(({ kind, shortName }) => kind === 'remote' && shortName === upstream)
  return isThere ? ` ${upstream} stays as it was.` : ''
}

/** What a branch is called where it was pushed to. */
export function branchNameOnRemote({ kind, shortName }: Pick<GitBranch, 'kind' | 'shortName'>): string {
  return kind === 'remote' ? shortName.slice(shortName.indexOf('/') + 1) : shortName
}

/** Where a branch stands on a remote: what it follows, or what was pushed of it without following that. */
export function remoteNameOf(branch: GitBranch, all: readonly GitBranch[] = []): string | null {
  if (!isBranchWithoutUpstream(branch)) return branch.upstream
  const isSame = (other: GitBranch) =>
    other.kind === 'remote' &&
    other.shortSha === branch.shortSha &&
    branchNameOnRemote(other) === branch.shortName
  return all.find(isSame)?.shortName ?? null
}

const timeOf = ({ updatedAt }: Pick<GitBranch, 'updatedAt'>) => Date.parse(updatedAt) || 0

/** The one that is checked out, then those with the newest work. */
export const sortBranchesCurrentFirst = <B extends Pick<GitBranch, 'current' | 'updatedAt'>>(
  branches: readonly B[],
): B[] => branches.toSorted((a, b) => Number(b.current) - Number(a.current) || timeOf(b) - timeOf(a))

export interface RemoteBranches<B = GitBranch> {
  remote: string
  branches: B[]
}

/** The branches of each remote; "origin" comes first. */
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
