/*
 * Carries out the branch commands that a person starts: switching, creating, renaming, deleting,
 * publishing, merging and rebasing. A command asks its question first, if it has one, then hands
 * its store call to `attempt`, which passes in the options that the call spreads, and at last
 * reports how it went. The store's snapshot of the repository is the shared state, and a checkout
 * reads it again when its turn comes. Commands that belong to a listed branch are wrapped at the
 * end on the same object, so retries and toast buttons that go through `actions` use the wrapped
 * forms too.
 */
import { pluralizeCount } from '@shared/count-text.ts'
import type { GitBranch } from '@shared/contract/git.ts'
import { describeLeftBehind, isPublishedAs } from '@/model/git/branch-rows.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { askConfirmation } from '../app/confirmation.ts'
import { useVelmora } from '../useVelmora.ts'
import { describeCommitsLeft, foreseeChange, mayMergeInto, mayMoveCheckout } from './agent-at-work.ts'
import { useGitOutcomeToasts } from './git-action-outcome.ts'
import type { GitActionOptions } from './git-mutations.ts'
import { onceAtRef, whileAtRef } from './slow-refs.ts'

/**
 * Only the first four fields are required, so a branch that was created a moment ago can be
 * described without waiting for the list. Code that uses the others has to cope without them, as
 * `publishBranch` does by counting a missing `ahead` as 0.
 */
type Branch = Pick<GitBranch, 'name' | 'shortName' | 'kind' | 'remote'> &
  Partial<Pick<GitBranch, 'shortSha' | 'upstream' | 'gone' | 'ahead'>>

/**
 * The worktree in which the person asked for a checkout. That worktree keeps its branch: the checkout happens in the project's
 * own folder.
 */
type AskedIn = string | null

/**
 * A result of false doesn't tell a declined question from a failed command. Callers that need to
 * know the difference can't get it from here.
 */
export interface GitBranchActions {
  /**
   * `askedIn` only changes the wording of the question. It doesn't choose the folder in which the
   * checkout happens.
   */
  checkoutBranch: (projectId: string, branch: Branch, askedIn?: AskedIn) => Promise<boolean>
  /** Creates the branch that was named in the list of branches, and checks it out. */
  createBranchFromPicker: (
    projectId: string,
    name: string,
    startPoint: string | null,
    askedIn?: AskedIn,
  ) => Promise<boolean>
  /**
   * The mode, the project and the former name come from the dialog's state in the store, so that
   * state must still be set when this is called.
   */
  submitNameDialog: (input: { name: string }) => Promise<boolean>
  deleteBranch: (projectId: string, branch: Branch) => Promise<boolean>
  deleteRemoteBranch: (projectId: string, branch: Branch) => Promise<boolean>
  /** Publishes a branch, or pushes its new commits if it is already published. The branch needn't be checked out. */
  publishBranch: (projectId: string, branch: Branch) => Promise<boolean>
  /** Merges a branch. Resolves to true if there were no conflicts. */
  mergeBranch: (
    projectId: string,
    name: string,
    options?: { noFf?: boolean; /** The target branch, if this is a retry. */ into?: string | null },
  ) => Promise<boolean>
  /**
   * `onto` is the new base, and `branch` is the one whose commits are replayed. If it is left out,
   * the branch that is checked out at the time of the call is used.
   */
  rebaseBranch: (projectId: string, onto: string, branch?: string | null) => Promise<boolean>
}

export function useGitBranchActions(): GitBranchActions {
  const store = useVelmora()
  const { tell, tellOperation, tellSwitch, attempt } = useGitOutcomeToasts()
  // Reads the snapshot at each call, so calls before and after a command can differ. Null means
  // that there is no snapshot or that it names no branch.
  const branchOf = (projectId: string) => store.getGitRepoSnapshot(projectId)?.summary.branch ?? null
  // Compares with true, so that any other answer, such as none at all, counts as a no.
  const ask = async (title: string, description: string, confirmLabel: string) =>
    (await askConfirmation({ title, description, confirmLabel, confirmColor: 'error' })) === true

  /** Returns a warning if a rebase would rewrite pushed commits. Git would then refuse every later push. */
  async function findRewritten(projectId: string, onto: string): Promise<string | null> {
    const upstream = store.getGitRepoSnapshot(projectId)?.summary.upstream
    // The warning is only an extra. Without an upstream, or if the comparison fails, the question
    // is asked without it instead of blocking the rebase.
    const diff = upstream
      ? await store.refreshGitRefDiff(projectId, onto, upstream, true).catch(() => null)
      : null
    // If the merge base is one of the two ends, one side contains the other, and no pushed commit
    // has to be replayed. Example: with `onto` at A-B-C and the upstream at A-B-D-E, the base is
    // B, which is neither C nor E, so D and E would be rewritten. With the upstream at A-B-C-D,
    // the base is C itself, and the result is null.
    if (!diff?.mergeBaseSha || [diff.baseSha, diff.headSha].includes(diff.mergeBaseSha)) return null
    return `Commits that are already on ${upstream!.split('/')[0]} would be written anew. A push would then be refused.`
  }
  /**
   * Whether a push would add the branch's commits to a pull request. A branch that was checked out from one has no upstream, so it
   * looks like a new one, but git pushes it to the address of that pull request's repository.
   */
  async function isOfPullRequest(projectId: string, branch: string): Promise<boolean> {
    const cwd = store.getProjectById(projectId)?.path ?? ''
    // Neither answer depends on the other, so both are requested at once. If one request fails,
    // the whole check rejects, and the caller must decide what that means.
    const [target, remotes] = await Promise.all([
      invokeBackend('get_git_push_remote', { cwd, branch }),
      invokeBackend('list_git_remotes', { cwd }),
    ])
    // A target that is listed, such as `origin`, is an ordinary remote. One that isn't in the list
    // of names must be an address.
    return target !== null && !remotes.includes(target)
  }
  // Builds the question that switching and creating share. Callers add only what differs between
  // them, and `foresee` and `reason` may be left out.
  const maySwitch = (
    projectId: string,
    name: string,
    question: Pick<Parameters<typeof mayMoveCheckout>[1], 'confirmLabel' | 'foresee' | 'reason'>,
    askedIn: AskedIn = null,
  ) => {
    const project = store.getProjectById(projectId)?.name ?? 'the project'
    // The default of null equals no path, so a request from the project's own folder finds no
    // worktree and gets the short title without a note.
    const worktree = store.getGitLinkedWorktrees(projectId).find(({ path }) => path === askedIn)
    return mayMoveCheckout(projectId, {
      title: worktree ? `Switch ${project} to ${name}?` : `Switch to ${name}?`,
      note:
        worktree &&
        `You are in the worktree ${worktree.branch ?? worktree.path}, which keeps its branch. This switches the project's own folder.`,
      goesOn: `in ${name}`,
      switches: true,
      ...question,
    })
  }

  const actions: GitBranchActions = {
    async checkoutBranch(projectId, branch, askedIn) {
      let before = branchOf(projectId)
      const { kind, name, shortName } = branch
      const reason = await describeCommitsLeft(projectId)
      const foresee = foreseeChange(projectId, { by: 'switch', name, kind })
      const question = { confirmLabel: 'Switch', foresee, reason }
      // If the branch is already checked out, there is nothing to ask, but the checkout is still
      // sent: a queued one may have moved the folder elsewhere by the time this one runs.
      if (before !== shortName && !(await maySwitch(projectId, shortName, question, askedIn))) return false
      function checkout(options: GitActionOptions) {
        // Queued checkouts may have changed the branch since the button was pressed.
        before = branchOf(projectId)
        return store.checkoutGitBranch(projectId, branch, options)
      }
      const isDone = await attempt(checkout, {
        title: 'Checkout failed',
        fallback: `${branch.shortName} could not be checked out.`,
        ref: branch.shortName,
        switches: true,
        projectId,
        // Starts from the beginning, so the commits left behind are looked up again and the
        // question reflects the current state. `askedIn` isn't passed on, so the question then has
        // its short title.
        again: () => actions.checkoutBranch(projectId, branch),
      })
      if (!isDone) return false
      // The store is asked for the name because it shows where the checkout has ended. The
      // requested name only serves if the snapshot has none.
      tellSwitch(before, branchOf(projectId) ?? branch.shortName)
      return true
    },
    async createBranchFromPicker(projectId, name, startPoint, askedIn) {
      if (!(await maySwitch(projectId, name, { confirmLabel: 'Create and switch' }, askedIn))) return false
      // Creation and checkout are one request to the store, so no second command is needed here to
      // switch to the new branch.
      const create = (options: GitActionOptions) =>
        store.createGitBranchAt(projectId, name, startPoint, { checkout: true, ...options })
      const isDone = await attempt(create, {
        title: 'Branch creation failed',
        ref: name,
        switches: true,
        fallback: 'Git refused the branch name.',
        icon: 'split',
        projectId,
        again: () => actions.createBranchFromPicker(projectId, name, startPoint),
      })
      if (isDone) tell('success', 'split', `Created branch ${name}`, 'Switched to the new branch.')
      return isDone
    },
    async submitNameDialog({ name }) {
      // Taken before the request, because `onDone` and the toasts need these values later, when
      // the dialog's state may have changed.
      const { initialName, mode, projectId } = store.state.git.branchNameDialog
      const isRename = mode === 'rename'
      // The toasts, the renaming of views and the new ref use the trimmed name, while the store is
      // given the text as it was typed.
      const shortName = name.trim()
      // Called before the data is refreshed: views that show the branch would otherwise look for its old name.
      const onDone = () =>
        isRename && projectId && store.followBranchRename(projectId, initialName, shortName)
      // `onDone` comes after the spread, so that nothing in `options` can replace it.
      const isDone = await attempt(options => store.submitGitBranchNameDialog(name, { ...options, onDone }), {
        title: isRename ? 'Could not rename branch' : 'Could not create branch',
        fallback: 'Git refused the branch name.',
      })
      if (isDone && isRename) tell('success', 'git-branch', `Renamed to ${shortName}`)
      else if (isDone && projectId) {
        // Put together by hand, so the button doesn't depend on the refreshed list: `fix` becomes
        // `refs/heads/fix`.
        const branch: Branch = { name: `refs/heads/${shortName}`, shortName, kind: 'local' }
        const current = branchOf(projectId)
        // The toast says which branch is checked out, because people may expect to be on the new one.
        tell(
          'success',
          'git-branch',
          `Created ${shortName}`,
          current ? `You are still on ${current}.` : undefined,
          [{ label: 'Switch to it', onClick: () => void actions.checkoutBranch(projectId, branch) }],
        )
      }
      return isDone
    },
    async deleteBranch(projectId, { shortName }) {
      const loss = `"${shortName}" will be deleted from this repository. Any branch on a remote is left alone.`
      if (!(await ask('Delete branch?', loss, 'Delete'))) return false
      const remove = (sha?: string) =>
        attempt(options => store.deleteGitBranch(projectId, shortName, { sha, ...options }), {
          title: 'Delete failed',
          fallback: `${shortName} could not be deleted.`,
        })
      // The first request carries no commit. If the branch has unmerged commits, the reply is
      // `notMerged` with a message and the `sha` that the next request needs.
      let reply = await remove()
      // If commits are added to the branch while the question is open, the person is asked again.
      while (reply?.status === 'notMerged') {
        const more = `${reply.message}\n\nDeleting it now discards those commits. This cannot be undone.`
        if (!(await ask('Delete unmerged branch?', more, 'Delete anyway'))) return false
        // Sends the commit that the question was about, so the consent covers that state of the
        // branch and not a later one.
        reply = await remove(reply.sha)
      }
      // A missing reply also ends here, as does any status other than `deleted`, so success is
      // reported only for a confirmed deletion.
      if (reply?.status !== 'deleted') return false
      tell('success', 'git-branch', `Deleted ${shortName}`)
      return true
    },
    async deleteRemoteBranch(projectId, branch) {
      // The explicit remote comes first because a remote's name may contain a slash. For
      // `team/fork/fix`, splitting would yield `team`, although the remote is `team/fork`.
      const remote = branch.remote ?? branch.shortName.split('/')[0]!
      // Cuts off the remote's name and one slash, and keeps any further slashes:
      // `origin/feature/a` loses 7 characters and becomes `feature/a`.
      const name = branch.shortName.startsWith(`${remote}/`)
        ? branch.shortName.slice(remote.length + 1)
        : branch.shortName
      const loss = 'This deletes the branch from the remote for everybody. This cannot be undone.'
      if (!(await ask(`Delete ${name} on ${remote}?`, loss, `Delete on ${remote}`))) return false
      // The commit that the list showed for this branch goes along with the request. It is
      // undefined if the row had none.
      const sha = branch.shortSha
      const remove = (options: GitActionOptions) =>
        store.deleteGitRemoteBranch(projectId, remote, name, { sha, ...options })
      const isGone = await attempt(remove, {
        title: 'Delete failed',
        fallback: `${name} could not be deleted on ${remote}.`,
        remote: { projectId, name: 'Delete' },
      })
      if (isGone) tell('success', 'git-branch', `Deleted ${name} on ${remote}`)
      return isGone
    },
    async publishBranch(projectId, branch) {
      const { ahead = 0, gone, shortName, upstream } = branch
      const isKnown = !gone && isPublishedAs(shortName, upstream)
      // From here on, a set `remote` means that the branch is already published under its own
      // name: `origin/fix` gives `origin`. If it is undefined, this is either a first publication
      // or a push to a pull request.
      const remote = isKnown ? upstream?.split('/')[0] : undefined
      // The backend is only asked if there is no known remote. If that lookup fails, the branch is
      // treated as an ordinary one, and no question is asked.
      const isOfPull = !remote && (await isOfPullRequest(projectId, shortName).catch(() => false))
      const question = `Push ${shortName} to its pull request?`
      const effect =
        'It was checked out from a pull request, which gets its new commits, for everybody to see.'
      if (isOfPull && !(await ask(question, effect, 'Push'))) return false
      // This word sets the texts for a failure as well as the name of the remote command, so all
      // of them agree on what was attempted.
      const name = remote || isOfPull ? 'Push' : 'Publish'
      const isThere = await attempt(options => store.publishGitBranch(projectId, shortName, options), {
        title: `${name} failed`,
        fallback: `${shortName} could not be ${name === 'Push' ? 'pushed' : 'published'}.`,
        projectId,
        again: () => actions.publishBranch(projectId, branch),
        remote: { projectId, name },
      })
      if (!isThere) return isThere
      if (isOfPull) tell('success', 'upload', 'Pushed', `The pull request has all commits of ${shortName}.`)
      else if (remote)
        tell(
          'success',
          'upload',
          `Pushed to ${remote}`,
          `${pluralizeCount(ahead, 'commit')} pushed from ${shortName}.`,
        )
      else {
        // If the branch was only deleted on the remote, it has the same name there again, and no old branch is left.
        const old = isPublishedAs(shortName, upstream) ? null : upstream
        // Runs after the push, so the branches are read from the current snapshot. With `old` set
        // to null, there is no former branch to mention.
        const left = describeLeftBehind(old, store.getGitRepoSnapshot(projectId)?.branches)
        const text = `The branch now tracks its remote.${left}`
        tell('success', 'cloud-upload', `Published ${shortName}`, text)
      }
      return isThere
    },
    // The target is fixed when the command starts, and it goes into the question, the request and
    // the retry. A later checkout therefore doesn't change which branch the person agreed to merge
    // into. The default replaces only undefined, so an explicit null stays null and skips the
    // question.
    async mergeBranch(projectId, name, { noFf, into = branchOf(projectId) } = {}) {
      const foresee = foreseeChange(projectId, { by: 'merge', name })
      if (into && !(await mayMergeInto(projectId, name, into, foresee))) return false
      const merge = (options: GitActionOptions) =>
        store.mergeGitBranch(projectId, name, { noFf, branch: into, ...options })
      const result = await attempt(merge, {
        title: 'Merge failed',
        ref: name,
        fallback: `${name} could not be merged.`,
        projectId,
        again: () => actions.mergeBranch(projectId, name, { noFf, into }),
      })
      return tellOperation(projectId, 'Merge', result, ['git-merge', `Merged ${name}`])
    },
    // As with a merge, the branch is fixed at the start and handed to the retry, which may come
    // after a checkout of another one.
    async rebaseBranch(projectId, onto, branch = branchOf(projectId)) {
      const isSure = await mayMoveCheckout(projectId, {
        title: `Rebase ${branch} onto ${onto}?`,
        reason: await findRewritten(projectId, onto),
        goesOn: 'with the rebased files',
        confirmLabel: 'Rebase',
        foresee: foreseeChange(projectId, { by: 'rebase', name: onto }),
      })
      if (!isSure) return false
      const result = await attempt(
        options => store.rebaseGitBranch(projectId, onto, { branch, ...options }),
        {
          title: 'Rebase failed',
          ref: onto,
          fallback: `The branch could not be rebased onto ${onto}.`,
          projectId,
          again: () => actions.rebaseBranch(projectId, onto, branch),
        },
      )
      return tellOperation(projectId, 'Rebase', result, ['git-merge', `Rebased onto ${onto}`])
    },
  }
  // Runs an action inside `whileAtRef`, under the short name of the branch whose row was used.
  // Merging and rebasing pass a plain name instead of a branch, hence the two cases; for a rebase
  // that name is `onto`, not the branch being rebased. The parameter is typed `never` so that
  // actions with either kind of argument fit.
  const atRow =
    <Rest extends unknown[]>(act: (id: string, branch: never, ...rest: Rest) => Promise<boolean>) =>
    (id: string, branch: Branch | string, ...rest: Rest) =>
      whileAtRef(id, typeof branch === 'string' ? branch : branch.shortName, () =>
        act(id, branch as never, ...rest),
      )
  // `what` separates the kinds of work on one branch, so a deletion and a publication are
  // registered under different names.
  const once = (what: string, act: GitBranchActions['publishBranch']) => (id: string, branch: Branch) =>
    onceAtRef(id, branch.shortName, what, () => act(id, branch))
  // Changes `actions` itself, so an `again` that is called later finds the wrapped method. The
  // wrappers are built before the assignment and hold the plain functions, so they don't call
  // themselves. Creating and naming stay unwrapped, as they don't take an existing branch from a
  // row.
  return Object.assign(actions, {
    checkoutBranch: atRow(actions.checkoutBranch),
    deleteBranch: atRow(actions.deleteBranch),
    deleteRemoteBranch: once('delete', actions.deleteRemoteBranch),
    publishBranch: once('publish', actions.publishBranch),
    mergeBranch: atRow(actions.mergeBranch),
    rebaseBranch: atRow(actions.rebaseBranch),
  })
}
