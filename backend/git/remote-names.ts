import { findCommit } from './repository.ts'
import { GitError } from './git-error.ts'
import { type GitOptions, runGit } from './run-git.ts'

/** Options for git commands that call a remote. */
export const NETWORK = { timeoutMs: 10 * 60_000, env: { GIT_EDITOR: 'true' } }
/**
 * Environment in which git and ssh fail where they would ask for a login or a passphrase. Orvo also runs git commands in the
 * background, and a dialog would then appear out of nowhere. With "force", ssh doesn't ask in a terminal either, but uses
 * SSH_ASKPASS, which is empty.
 */
export const WITHOUT_QUESTIONS = {
  GIT_ASKPASS: '',
  SSH_ASKPASS: '',
  SSH_ASKPASS_REQUIRE: 'force',
  GCM_INTERACTIVE: 'never',
}

/**
 * Reads the names of the remotes, and which of them gets new branches and tags: the one that the settings name, `origin`, or the one
 * that the main branch follows. Undefined if there are several, and nothing tells.
 */
async function readRemotes(root: string): Promise<{ remotes: string[]; main: string | undefined }> {
  const remotes = (await runGit(root, ['remote'])).split('\n').filter(Boolean)
  const wanted = String.raw`^(remote\.pushdefault|branch\.(main|master)\.remote)$`
  const output = await runGit(root, ['config', '-z', '--get-regexp', wanted], { goodCodes: [1] })
  const settings = new Map(output.split('\0').map(entry => entry.split('\n') as [string, string]))
  const candidates = [
    settings.get('remote.pushdefault'),
    'origin',
    settings.get('branch.main.remote'),
    settings.get('branch.master.remote'),
  ]
  const main = candidates.find(name => name !== undefined && remotes.includes(name))
  return { remotes, main: main ?? (remotes.length === 1 ? remotes[0] : undefined) }
}
/** Lists the names of the remotes. The main one comes first. */
export async function listRemotes(root: string): Promise<string[]> {
  const { main, remotes } = await readRemotes(root)
  return main ? [main, ...remotes.filter(name => name !== main)] : remotes
}
/** Returns the remote that gets new branches and tags. Null if there is none, or if the person has to choose one. */
export const readMainRemote = async ({ cwd }: { cwd: string }): Promise<string | null> =>
  (await readRemotes(cwd)).main ?? null
/** Accepts only names of existing remotes, because git would also take an address or an option in their place. */
export async function requireRemote(root: string, name: string): Promise<string> {
  if (!(await listRemotes(root)).includes(name) || name.startsWith('-'))
    throw new GitError(`There is no remote ${name}.`)
  return name
}
export async function findMainRemote(root: string): Promise<string> {
  const { main, remotes } = await readRemotes(root)
  if (main) return main
  if (remotes.length)
    throw new GitError(
      `Git’s settings don’t say which remote gets new branches and tags: ${remotes.join(' or ')}. To use one for all, run in a terminal: git config remote.pushDefault NAME`,
      'whichRemote',
    )
  throw new GitError(
    'This repository has no remote to push to. Add one in a terminal: git remote add origin ADDRESS',
    'needsTerminal',
  )
}
/**
 * Returns the name of the local branch that follows a remote one, even if it doesn't exist yet. The branch of the same name may
 * follow another remote: `main` that of `origin`, but not that of a fork.
 */
export async function findFollower(root: string, theirs: string): Promise<{ name: string; isNew: boolean }> {
  const [, remote = '', branch = ''] = /^refs\/remotes\/([^/]+)\/(.+)$/.exec(theirs) ?? []
  for (let n = 0; ; n++) {
    const name = n ? `${remote}-${branch}${n > 1 ? `-${n}` : ''}` : branch
    const ref = `refs/heads/${name}`
    if (!(await findCommit(root, ref))) return { name, isNew: true }
    const upstream = (await runGit(root, ['for-each-ref', '--format=%(upstream)', ref])).trim()
    // A branch that was never told what to follow belongs to the main remote.
    const followed = upstream || `refs/remotes/${(await listRemotes(root))[0]}/${name}`
    if (followed === theirs) return { name, isNew: false }
  }
}

/**
 * Tells if a fetch would write more than remote branches: notes, tags or local branches, as in a mirror. Some of them may not be at the
 * remote yet.
 */
async function fetchesIntoOwn(root: string): Promise<boolean> {
  const settings = await runGit(root, ['config', '--get-regexp', String.raw`^remote\..*\.fetch$`], {
    goodCodes: [1],
  })
  return /:(?!refs\/remotes\/)\S+$/m.test(settings)
}
/** Matches git's error when another fetch has written a branch that this one had read before. Git 2.50 changed the words. */
const WAS_OVERTAKEN = /: is at [0-9a-f]{40,} but expected |: incorrect old value provided$/m
/** Repeats a fetch that was overtaken by another one, such as the person's in a terminal. It then finds the branch up to date. */
async function repeatOvertaken(fetch: () => Promise<unknown>, before = ''): Promise<void> {
  await fetch().catch(async (error: GitError) => {
    // The same error twice has another cause, such as two branches whose names differ only in case on a Mac.
    if (!WAS_OVERTAKEN.test(error.output) || error.output === before) throw error
    await repeatOvertaken(fetch, error.output)
  })
}
/**
 * Runs `git fetch`, by `run` if it is given. Every fetch has to use this function, because git fails if two of them write the same
 * branch. Tags stay, also those that weren't pushed yet. FETCH_HEAD stays as well: the person may have fetched somebody's branch by
 * its address, and be about to merge it.
 */
export async function runFetch(
  root: string,
  args: readonly string[],
  options: GitOptions = NETWORK,
  run = (command: readonly string[]): Promise<string> => runGit(root, command, options),
): Promise<void> {
  const command = ['fetch', '--quiet', '--no-prune-tags', '--no-write-fetch-head', ...args]
  await repeatOvertaken(() => run(command))
}
/**
 * Fetches from a remote without being asked, and forgets the branches that were deleted there. A usual fetch may replace notes or
 * branches that weren't pushed yet, if the settings say so. This one leaves these out.
 */
export async function fetchUnasked(root: string, remote: string, options: GitOptions): Promise<void> {
  if (!(await fetchesIntoOwn(root))) return await runFetch(root, ['--prune', '--', remote], options)
  const settings = await runGit(root, ['config', '--get-all', `remote.${remote}.fetch`], { goodCodes: [1] })
  const tracked = settings.split('\n').filter(refs => /^\^|:refs\/remotes\//.test(refs))
  if (!tracked.some(refs => refs.includes(':'))) return
  // Without `--refmap=`, git would also follow the settings.
  await runFetch(root, ['--refmap=', '--prune', '--', remote, ...tracked], options)
}
/**
 * Fetches all that the settings name, and forgets the branches that were deleted at the remote. Never deletes the person's own notes
 * and branches, as `--prune` would with some settings if the remote doesn't have them.
 */
export async function fetchFrom(root: string, remote: string): Promise<void> {
  await fetchUnasked(root, remote, NETWORK)
  if (await fetchesIntoOwn(root)) await runFetch(root, ['--no-prune', '--', remote])
}
