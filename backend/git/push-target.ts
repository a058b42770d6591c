import type { PullRequestPush } from '@shared/pull-requests/checkouts.ts'
import { isSameAddress } from './remote-address.ts'
import { findMainRemote } from './remote-names.ts'
import { findCommit, requireRepository } from './repository.ts'
import { GitError } from './git-error.ts'
import { runGit } from './run-git.ts'

/** The branch of another repository to which a local one is pushed. */
export interface PushTarget {
  /** Name of a remote, or the address of a repository that has no name here. */
  remote: string
  /** Full name of the branch there, such as "refs/heads/main". */
  ref: string
  /** Local ref with the branch's last known commits at the remote. Null for an address, as git keeps none then. */
  tracked: string | null
  /** Whether the local branch follows nothing yet that it could be pushed to, and begins to follow this target with the push. */
  isNew: boolean
}

/** Reads what git's configuration says about a branch, and to which remote all branches are pushed. */
async function readSettings(root: string, branch: string) {
  const wanted = '^(branch\\..*\\.(remote|merge|pushremote)|remote\\.(pushdefault|.*\\.(push|url)))$'
  const output = await runGit(root, ['config', '-z', '--get-regexp', wanted], { goodCodes: [1] })
  const settings = new Map(output.split('\0').map(entry => entry.split(/\n(.*)/s) as [string, string]))
  const ofBranch = (key: string) => settings.get(`branch.${branch}.${key}`)
  const followed = ofBranch('remote')
  return {
    // "." stands for this repository, for a branch that follows another local one.
    followed: followed === '.' ? undefined : followed,
    merge: followed === '.' ? undefined : ofBranch('merge'),
    ownPushRemote: ofBranch('pushremote'),
    pushRemote: ofBranch('pushremote') ?? settings.get('remote.pushdefault'),
    isRemote: (name: string) => settings.has(`remote.${name}.url`),
    /** Returns the ref at a remote to which whatever is checked out is pushed, if the remote has such a setting. */
    refForAll: (remote: string): string | undefined => {
      const [, ref] = /^\+?(?:HEAD|@):(.+)$/.exec(settings.get(`remote.${remote}.push`) ?? '') ?? []
      return ref && (ref.startsWith('refs/') ? ref : `refs/heads/${ref}`)
    },
  }
}

/**
 * Tells if a branch was published as `upstream`, under another name. That remote branch was then made by a push from here, no local
 * branch has its name, and this one wasn't created from it. Any other upstream is the branch to which the work will go one day.
 */
async function isPublishedAs(root: string, branch: string, upstream: string): Promise<boolean> {
  const readBegin = async (ref: string) =>
    (await runGit(root, ['log', '--walk-reflogs', '--format=%gs', ref, '--'])).trim().split('\n').at(-1)!
  const [, remote = '', name = ''] = /^refs\/remotes\/([^/]+)\/(.+)$/.exec(upstream) ?? []
  if (!name || (await findCommit(root, `refs/heads/${name}`))) return false
  const [there, here] = [await readBegin(upstream), await readBegin(`refs/heads/${branch}`)]
  const source = /^branch: Created from (.+)$/.exec(here)?.[1] ?? ''
  // Orvo creates branches from the id of a commit, which may be that of the upstream.
  const isElsewhere = ![upstream, `${remote}/${name}`].includes(source) && !/^[0-9a-f]{40,}$/.test(source)
  return there === 'update by push' && !!source && isElsewhere
}

/**
 * Finds the remote branch to which a branch is pushed. Every push, and every text that names its destination, asks this function,
 * so that the text is always true. A branch that was checked out from a pull request is pushed to that pull request's branch, or
 * not at all. Any other branch follows git's settings. `git push` would refuse a branch without an upstream, or with an upstream of
 * another name. Such a branch is published as a new one: `fix`, created from `upstream/main`, becomes `fix` at the main remote.
 */
export async function findPushTarget(root: string, branch: string): Promise<PushTarget> {
  const own = `refs/heads/${branch}`
  const { followed, merge, ownPushRemote, pushRemote, isRemote, refForAll } = await readSettings(root, branch)
  const isForgeRef = !!merge && !merge.startsWith('refs/heads/')
  if (isForgeRef || (followed && merge && !isRemote(followed))) {
    // Other push remotes in the settings are ignored here, because they would publish somebody else's unmerged commits in another
    // repository.
    if (!isForgeRef && (merge === own || ownPushRemote === followed))
      return { remote: followed!, ref: merge, tracked: null, isNew: false }
    throw new GitError(
      `${branch} follows a pull request to which you can't push. Create a branch of your own from it, and push that.`,
    )
  }
  const fields = ['push', 'push:remotename', 'push:remoteref', 'upstream'].map(field => `%(${field})`)
  const [tracked, remoteName, remoteRef, upstream] = (
    await runGit(root, ['for-each-ref', `--format=${fields.join('%00')}`, own])
  )
    .trimEnd()
    .split('\0')
  // With `push.default=upstream`, git would push the commits of a new branch to the branch from which it was created.
  const isBase =
    !!tracked &&
    tracked === upstream &&
    merge !== own &&
    !remoteRef &&
    !(await isPublishedAs(root, branch, upstream))
  if (tracked?.startsWith('refs/remotes/') && !isBase)
    return {
      remote: remoteName || (await findMainRemote(root)),
      ref: remoteRef || (tracked === upstream && merge) || own,
      tracked,
      isNew: !merge,
    }
  // Some servers, such as Gerrit, take commits only for review, at a ref such as "refs/for/main". The remote's `push` setting names
  // it, and a push to the branch itself would skip the review.
  const elsewhere = remoteName && (remoteRef || refForAll(remoteName))
  if (elsewhere) return { remote: remoteName, ref: elsewhere, tracked: null, isNew: false }
  const remote = pushRemote ?? (followed && merge === own ? followed : await findMainRemote(root))
  const isKnown = isRemote(remote)
  return {
    remote,
    ref: own,
    tracked: isKnown ? `refs/remotes/${remote}/${branch}` : null,
    isNew: isKnown && merge !== own,
  }
}

/**
 * Tells how a branch without an upstream reaches the pull request from which it was checked out. Null if it belongs to none, and a
 * push would publish it as a new branch.
 */
export async function findPullPush(root: string, branch: string): Promise<PullRequestPush | null> {
  // Most branches without an upstream follow nothing. One question to git is enough for them.
  if (!(await runGit(root, ['config', `branch.${branch}.merge`], { goodCodes: [1] }))) return null
  const target = await findPushTarget(root, branch).catch(() => null)
  if (!target) return 'blocked'
  if (target.tracked) return null
  // A branch may name a known remote by its address, for example if it has another name than the pull request's branch. Command
  // line tools may write that address in another form than the remote's.
  const remotes = [...(await runGit(root, ['remote', '--verbose'])).matchAll(/^(\S+)\t(.+) \(/gm)]
  const isKnown = ([, name, url]: string[]) => name === target.remote || isSameAddress(url!, target.remote)
  return remotes.some(isKnown) ? 'upstream' : 'fork'
}

/** Works like `findPushTarget`, but returns null if the branch can't be pushed anywhere. */
export async function readPushTarget({
  cwd,
  branch,
}: {
  cwd: string
  branch: string
}): Promise<PushTarget | null> {
  const { root } = await requireRepository(cwd)
  return await findPushTarget(root, branch).catch(() => null)
}
