import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { BranchMergePreview } from '@shared/pull-requests/creation.ts'
import { branchPlace } from '@shared/remote-places.ts'
import { currentBranch } from '../../git/current-branch.ts'
import { resolveInside } from '../../resolve-inside.ts'
import { readLog } from '../../git/commits.ts'
import { readRefDiff } from '../../git/reads/diffs.ts'
import { findCommit, requireRepository } from '../../git/repository.ts'
import { publish } from '../../git/push.ts'
import { findPushTarget, type PushTarget } from '../../git/push-target.ts'
import { remoteStop, whileStoppable } from '../../git/remote-stops.ts'
import { GitError } from '../../git/git-error.ts'
import { runGit } from '../../git/run-git.ts'
import { readPlainFile } from '../../read-plain-file.ts'
import { explainExpiredLogin, type GitLogin, mayPushAs, withLogins } from '../../git/remote-logins.ts'
import { readGitStatus } from '../../git/worktrees/worktree-changes.ts'

const MAX_COMMITS = 250
export const MAX_TEMPLATE = 256 * 1024
/** Matches the names of files with a template for the description of pull requests. */
const TEMPLATE = /^(pull|merge)_request_template(\.(md|markdown|txt))?$/i
const TEMPLATE_FOLDERS = ['.github', '.forgejo', '.gitea', '.gitlab/merge_request_templates', '.', 'docs']

export interface HeadFacts {
  branch: string
  sha: string
  target: PushTarget
  needsPush: boolean
  dirtyPaths: string[]
  template: string
  defaultBranch: string | null
}

async function readTemplate(root: string): Promise<string> {
  for (const folder of TEMPLATE_FOLDERS) {
    const names = await readdir(join(root, folder)).catch(() => [])
    const isDefault = folder.startsWith('.gitlab') ? /^default\.md$/i : TEMPLATE
    const name = names.find(known => isDefault.test(known))
    // Ignores a link that leads out of the repository, because the template's text becomes public.
    const path = name && resolveInside(root, join(folder, name))
    if (path) return (await readPlainFile(path, MAX_TEMPLATE).catch(() => null))?.toString() ?? ''
  }
  return ''
}

export async function readHeadFacts({
  cwd,
  head,
  base,
}: {
  cwd: string
  /** Name of the branch. If it is empty, the current one is used. */
  head: string
  /** The remote into whose branch the pull request is to be merged. */
  base: string
}): Promise<HeadFacts> {
  const { root } = await requireRepository(cwd)
  const current = (await currentBranch(root)) ?? ''
  const branch = head.replace(/^refs\/heads\//, '') || current
  if (!branch) throw new GitError('No branch is checked out. Choose the head of your pull request.')
  const sha = await findCommit(root, `refs/heads/${branch}`)
  if (!sha) throw new GitError(`There is no branch ${branch}.`)
  const target = await findPushTarget(root, branch)
  const there = target.tracked && (await findCommit(root, target.tracked))
  const missing = there ? await runGit(root, ['rev-list', '--count', sha, `^${there}`]) : '1'
  const changed = branch === current ? (await readGitStatus({ root }, 'normal')).entries : []
  const main = await runGit(root, ['symbolic-ref', '--quiet', '--short', `refs/remotes/${base}/HEAD`], {
    goodCodes: [1, 128],
  })
  return {
    branch,
    sha,
    target,
    needsPush: Number(missing) > 0,
    dirtyPaths: changed.map(({ path }) => path),
    template: await readTemplate(root),
    defaultBranch: main.trim().slice(base.length + 1) || null,
  }
}

interface BranchPair {
  cwd: string
  base: string
  head: string
  /** The remote whose branch is compared, if it was fetched. Otherwise, the local branch of that name is used. */
  remote: string | null
}
async function findPair({ cwd, base, head, remote }: BranchPair) {
  const { root } = await requireRepository(cwd)
  const baseSha =
    (remote && (await findCommit(root, `refs/remotes/${remote}/${base}`))) ||
    (await findCommit(root, `refs/heads/${base}`))
  const headSha = await findCommit(root, `refs/heads/${head}`)
  return baseSha && headSha ? { root, baseSha, headSha } : null
}

/**
 * Returns the commits and files that a pull request between two branches would have. Null if one of the branches doesn't exist.
 */
export async function previewPull(branches: BranchPair): Promise<BranchMergePreview | null> {
  const pair = await findPair(branches)
  if (!pair) return null
  const { root, baseSha, headSha } = pair
  const [diff, commits] = await Promise.all([
    readRefDiff({ cwd: root, base: baseSha, head: headSha, mergeBase: true }),
    readLog(root, [headSha, `^${baseSha}`], MAX_COMMITS),
  ])
  return {
    commits: commits.map(({ sha, shortSha, subject }) => ({ sha, shortSha, subject })),
    files: diff?.files ?? [],
  }
}

/** Returns the commits' subjects and the diff, for an agent that writes a description of the pull request. */
export async function readPullPatch({
  most,
  ...branches
}: BranchPair & { most: number }): Promise<{ subjects: string[]; patch: string; truncated: boolean } | null> {
  const pair = await findPair(branches)
  if (!pair) return null
  const { root, baseSha, headSha } = pair
  const commits = await readLog(root, [headSha, `^${baseSha}`], MAX_COMMITS)
  if (!commits.length) return null
  // Three dots compare with the commit where the branch began. That leaves out changes that were merged into it from the target
  // branch.
  const options = ['--no-color', '--no-ext-diff', '--no-textconv']
  const patch = await runGit(root, ['diff', ...options, `${baseSha}...${headSha}`, '--']).catch(() => '')
  return {
    subjects: commits.map(({ subject }) => subject),
    patch: patch.slice(0, most),
    truncated: patch.length > most,
  }
}

/** Pushes the branch of a new pull request. If the remote refuses the person's own login, tries again with that of the account. */
export async function pushHead({
  cwd,
  branch,
  login,
}: {
  cwd: string
  branch: string
  login: GitLogin | null
}): Promise<null> {
  const { root } = await requireRepository(cwd)
  await whileStoppable(branchPlace(cwd, branch), () =>
    publish(root, branch).catch(async (error: GitError) => {
      if (!login || remoteStop.getStore()?.aborted || !mayPushAs(login, error))
        throw explainExpiredLogin(error, login ? [login] : [])
      await withLogins([login], () => publish(root, branch))
    }),
  )
  return null
}
