import { quoteShellWord } from '@shared/terminals/blocks/prompt-submission.ts'
import { currentBranch } from './current-branch.ts'
import { findPushTarget } from './push-target.ts'
import { listRemotes, NETWORK, requireRemote } from './remote-names.ts'
import { findCommit, requireRepository } from './repository.ts'
import { GitError } from './git-error.ts'
import { runGit } from './run-git.ts'
import { readPushOptions } from './submodules.ts'
import { droppedError, findDropped, findTakenBack, takenBackError } from './taken-back.ts'

/**
 * Matches a forge's refusal because the person has no right to push to the repository. Refusals because of a branch's rules are
 * excluded: the forge then refuses only a part of the push, and git adds "failed to push some refs".
 */
const NO_RIGHT =
  /^(?![^]*failed to push some refs)[^]*(\b403\b|Permission to .+ denied|not allowed to push|not authorized to write)/i

/**
 * Sets the remote to which a branch is pushed, or all branches if none is named, for example to a fork when "origin" is the
 * original.
 */
export async function setPushRemote({
  cwd,
  remote,
  branch,
}: {
  cwd: string
  remote: string
  branch?: string
}): Promise<null> {
  const { root } = await requireRepository(cwd)
  const name = branch ? `branch.${branch}.pushRemote` : 'remote.pushDefault'
  await runGit(root, ['config', name, await requireRemote(root, remote)])
  return null
}

/**
 * Makes git fetch a remote's branch from now on. A clone of a single branch (`--depth 1`) leaves out all others, so git would never
 * know of the pushed branch, and refuse to pull from it.
 */
async function fetchToo(root: string, remote: string, ref: string): Promise<void> {
  const settings = await runGit(root, ['config', '--get-all', `remote.${remote}.fetch`], { goodCodes: [1] })
  const isFetched = settings.split('\n').some(refs => refs.includes('*') || refs.includes(`${ref}:`))
  const branch = ref.replace(/^refs\/heads\//, '')
  if (settings && !isFetched) await runGit(root, ['remote', 'set-branches', '--add', remote, branch])
}

/**
 * Pushes a branch to the place that `findPushTarget` names. Refuses to bring back commits that others dropped there. Returns how many
 * commits that place lacked, or 0 if it didn't have the branch. The branch's upstream can't tell, as it may be another place.
 */
export async function publish(root: string, branch: string, bringsBack?: boolean): Promise<number> {
  const { remote, ref, tracked, isNew } = await findPushTarget(root, branch)
  if (!bringsBack && (await findDropped(root, branch, tracked)).length) {
    // The error below tells the person to pull, and pulling needs an upstream.
    if (isNew) await runGit(root, ['branch', `--set-upstream-to=${tracked}`, branch]).catch(() => {})
    throw droppedError((await currentBranch(root)) === branch ? null : branch)
  }
  if (tracked) await fetchToo(root, remote, ref)
  const own = `refs/heads/${branch}`
  const before = tracked && (await findCommit(root, tracked))
  const options = [...(isNew ? ['--set-upstream'] : []), ...(await readPushOptions(root))]
  const args = ['push', '--quiet', ...options, '--', remote, `${own}:${ref}`]
  await runGit(root, args, NETWORK).catch(async (error: unknown) => {
    const { message, output } = error as GitError
    const others = NO_RIGHT.test(output) ? (await listRemotes(root)).filter(name => name !== remote) : []
    if (tracked && others.length) {
      // The forge's message names the account that git has used.
      const why = /^(?:remote|ERROR): (.+?)\.?$/m.exec(output)?.[1] ?? message
      throw new GitError(
        `You can't push to ${remote}: ${why}. If ${others.join(' or ')} is your fork, push there.`,
        'noPushRight',
        output,
      )
    }
    if (!/non-fast-forward|fetch first/.test(output)) throw error
    const isHere = (await currentBranch(root)) === branch
    // Commits may have been taken back here (amended or undone) after they were pushed. Looked for only when git says
    // "non-fast-forward", because it does so only about commits that were fetched already.
    const known = output.includes('non-fast-forward')
    const takenBack = known ? await findTakenBack(root, branch, tracked).catch(() => null) : null
    if (takenBack) {
      const there = ref === own ? branch : `${branch}:${ref}`
      // The branch's name is part of a command that the person may copy. It is quoted for the shell, because somebody else may
      // have chosen it.
      throw takenBackError(takenBack, ` ${[remote, there].map(quoteShellWord).join(' ')}`)
    }
    // Git keeps no commits of an address, so a pull from here wouldn't find them. A pull request is brought up to date in its
    // own pane.
    if (!tracked)
      throw new GitError(
        `The pull request that ${branch} belongs to has other commits. Open it here and refresh it to join both, or pull in a terminal.`,
      )
    const upstream = await runGit(root, ['for-each-ref', '--format=%(upstream)', own])
    if (upstream.trim() !== tracked) {
      const there = [remote, ref.replace('refs/heads/', '')].map(quoteShellWord).join(' ')
      const orRename = isNew ? ` If they belong to something else, give ${branch} another name instead.` : ''
      throw new GitError(
        `${remote} has commits that ${branch} does not have, and “Pull” doesn't bring them.${orRename} To join both, ${isHere ? '' : 'check it out and '}run in a terminal: git pull --no-rebase ${there}`,
        'needsTerminal',
      )
    }
    throw new GitError(
      isHere
        ? 'The remote has commits that this branch does not have. Pull first, then push again.'
        : `The remote has commits that ${branch} does not have. Check it out and pull, then push again.`,
      isHere ? 'pullFirst' : undefined,
    )
  })
  if (await findCommit(root, own))
    return before ? Number(await runGit(root, ['rev-list', '--count', `${before}..${tracked}`])) : 0
  // The branch was renamed or deleted here during the push. Removes the upstream that git recorded for the old name.
  await runGit(root, ['config', '--remove-section', `branch.${branch}`]).catch(() => {})
  throw new GitError(
    `The remote has ${branch} now, but here it was renamed or deleted meanwhile. Delete it there if it isn't wanted.`,
  )
}
export async function push(root: string, bringsBack?: boolean): Promise<number> {
  const branch = await currentBranch(root)
  if (!branch) throw new GitError('No branch is checked out, so there is nothing to push.')
  return await publish(root, branch, bringsBack)
}
