import { branchLabel } from '@shared/project-envs.ts'
import { STOPPED_AT_REMOTE } from '@shared/remote-places.ts'
import { pluralizeCount } from '@shared/count-text.ts'
import type { GitExchange, GitOperation, GitRepoSnapshot, GitRepoSummary } from '@shared/contract/git.ts'
import { type Failure, type FailureReason, toErrorMessage } from '@shared/errors.ts'
import { describeLeftBehind, pullPushLabel } from '@/model/git/branch-rows.ts'
import { linkedWorktreeKey } from '@/model/git/state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { isDoneByItself } from '@/platform/hand.ts'
import type { Toast } from '@/platform/toast-queue.ts'
import {
  askBranchPullRequest,
  canCreateEnvPullRequest,
  openPullRequestCreate,
} from '../pull-requests/open-create.ts'
import { useVelmora } from '../useVelmora.ts'
import { addAgentAtWork, canTakeIn, describeAgentAtWork, mayTakeIn } from './agent-at-work.ts'
import { type CommandRemedy, followCommand } from './command-news.ts'
import { CONFLICTS_HINT, useGitOutcomeToasts, withoutAnswer } from './git-action-outcome.ts'
import type { GitOutcome } from './git-mutations.ts'
import { offerRemoteStop } from './offer-remote-stop.ts'
import { hasOrders, untilDone } from './orders-in-turn.ts'
import { tellRemoteFirst } from './slow-work.ts'

interface Told {
  title: string
  description: string
}

/** A folder with a branch of its own: that of a project, or one of its worktrees. */
interface Checkout {
  projectId: string
  path: string
  /** Null for the project's own folder. */
  worktreePath: string | null
}
interface ExchangeHow extends GitExchange {
  /** The branch for which the command was started. Another one may be checked out by now. */
  branch?: string | null
  /** The worktree in which the command runs. By default, it is the project's own folder. */
  worktreePath?: string | null
}
/** A git command that calls the remote. */
interface RemoteCommand {
  name: string
  icon: string
  send: (
    projectId: string,
    options: ExchangeHow & { silent: true },
  ) => Promise<GitOutcome<GitRepoSnapshot | null>>
  /** How it takes in the remote's commits. Missing if it doesn't. */
  takesIn?: 'merge' | 'rebase'
  /** Whether it sends commits to the remote. */
  sends?: boolean
}
/** A command that was sent, with the repository's state before it. */
interface Sent {
  before: GitRepoSummary | undefined
  /** Whether a commit was being made when the command was started. The command then includes that commit. */
  isAfterCommit: boolean
  outcome: GitOutcome<GitRepoSnapshot | null> | null
  isStopped: () => boolean
  /** Removes the command from the pane's list, or lists its failure there. */
  end: ReturnType<typeof followCommand>
}
type RemoteEnd =
  | { kind: 'done' | 'neverSent' | 'stopped' | 'unsent' }
  | { kind: 'conflicts'; operation: GitOperation }
  | { kind: 'failed'; failure: Failure }
/** How the result of a command is told. */
type Nothing = Told & { actions?: Toast['actions'] }
interface RemoteTexts extends ExchangeHow {
  nothing: Nothing | (() => Promise<Nothing>)
  done: (
    before: GitRepoSummary | undefined,
    after: GitRepoSummary | undefined,
    sent: Sent,
  ) => Told | null | Promise<Told | null>
  /** Returns buttons for the next step. Called when the command is done. */
  actions?: () => Toast['actions']
}

/** Returns buttons that help after a failed pull or push. */
function findRemedies(
  reason: FailureReason | undefined,
  ways: Record<'again' | 'bringBack' | 'keep' | 'drop' | 'merge' | 'sync', CommandRemedy['run']>,
): CommandRemedy[] {
  // The buttons that name the remotes are the only way on.
  if (reason === 'whichRemote') return []
  if (reason === 'takenBack' || reason === 'takenBackBelow')
    return [{ label: 'Bring them back', run: ways.bringBack }]
  if (reason === 'settledMerge') return [{ label: 'Pull without rebase', run: ways.merge }]
  if (reason === 'onlyForward') return [{ label: 'Pull with rebase', run: ways.drop }]
  if (reason === 'pullFirst') return [{ label: 'Pull and push', run: ways.sync }]
  if (reason !== 'dropped') return [{ label: TRY_AGAIN, run: ways.again }]
  return [
    { label: 'Pull with rebase', run: ways.drop },
    { label: 'Keep them', run: ways.keep },
  ]
}

/**
 * Returns buttons to push to another remote, which may be the person's fork, after the repository has refused a push for lack of
 * rights. They are also offered if it isn't known which of several remotes gets new branches.
 */
async function offerRemotes(
  reason: FailureReason | undefined,
  cwd: string,
  branch: string | null | undefined,
  again: () => unknown,
): Promise<CommandRemedy[]> {
  if (!branch || (reason !== 'noPushRight' && reason !== 'whichRemote')) return []
  // The answer is only for this branch. Others may be private work that doesn't belong on a public mirror.
  const ofBranch = reason === 'whichRemote' ? { branch } : {}
  const refused = await invokeBackend('get_git_push_remote', { cwd, branch })
  const others = (await invokeBackend('list_git_remotes', { cwd })).filter(name => name !== refused)
  return others.map(remote => ({
    label: `Push to ${remote}`,
    async run() {
      await invokeBackend('set_git_push_remote', { cwd, remote, ...ofBranch })
      await again()
    },
  }))
}

const asking = new Set<string>()
/** Shows a question. If the same button is pressed again before the answer, that is ignored. */
async function askOnce(path: string, ask: () => Promise<boolean>): Promise<boolean> {
  if (asking.has(path)) return false
  asking.add(path)
  return await ask().finally(() => asking.delete(path))
}

const TRY_AGAIN = 'Try again'
/**
 * Returns buttons for a toast. "Try again" is only shown in the git pane's list, because an immediate retry would mostly fail
 * again.
 */
function toActions(remedies: readonly CommandRemedy[] = []): Toast['actions'] {
  const others = remedies.filter(({ label }) => label !== TRY_AGAIN)
  return others.length ? others.map(({ label, run }) => ({ label, onClick: () => void run() })) : undefined
}

/**
 * Git commands that a person starts: those that create a repository or contact its remote. Each reports its result in one toast.
 */
export interface GitActions {
  initRepository: (projectId: string) => Promise<void>
  /** Resolves to whether commits were transferred. For automations it is also true if there was nothing to transfer. */
  pull: (projectId: string, how?: ExchangeHow) => Promise<boolean>
  pullWithRebase: (projectId: string, how?: ExchangeHow) => Promise<boolean>
  push: (projectId: string, how?: ExchangeHow) => Promise<boolean>
  sync: (projectId: string, how?: ExchangeHow) => Promise<boolean>
  fetch: (projectId: string, how?: Pick<ExchangeHow, 'worktreePath'>) => Promise<boolean>
}

export function useGitActions(): GitActions {
  const store = useVelmora()
  const { tell, tellLatest, tellConflicts } = useGitOutcomeToasts()
  const checkoutOf = (projectId: string, { worktreePath = null }: ExchangeHow = {}): Checkout => ({
    projectId,
    worktreePath,
    path: worktreePath ?? store.getProjectById(projectId)?.path ?? '',
  })
  const summaryOf = ({ projectId, worktreePath }: Checkout): GitRepoSummary | undefined =>
    (worktreePath
      ? store.getGitLinkedWorktreeSnapshot(projectId, worktreePath)
      : store.getGitRepoSnapshot(projectId)
    )?.summary
  /** Reads the state anew. A worktree that no pane has shown yet has none. */
  const readSummary = async ({ projectId, worktreePath }: Checkout): Promise<GitRepoSummary | undefined> =>
    (worktreePath
      ? await store.refreshGitLinkedWorktree(projectId, worktreePath)
      : await store.refreshGitProject(projectId, { includeBranches: false, includeWorktrees: false })
    )?.summary
  /** The branch that the page shows for a checkout. */
  const shownBranch = (checkout: Checkout): string | null | undefined =>
    summaryOf(checkout)?.branch ??
    (checkout.worktreePath
      ? store.getGitLinkedWorktreeForPath(checkout.worktreePath)?.worktree.branch
      : undefined)
  const isAtRemote = ({ projectId, worktreePath }: Checkout) =>
    worktreePath
      ? store.state.git.remoteWorktreeKeys.has(linkedWorktreeKey(projectId, worktreePath))
      : store.state.git.loadingRemoteProjectIds.has(projectId)
  const nameOf = ({ projectId }: Checkout) => store.getProjectById(projectId)?.name ?? 'project'
  const { fetchGitProject, pullGitProject, pullGitProjectRebase, pushGitProject, syncGitProject } = store
  const FETCH: RemoteCommand = { name: 'Fetch', icon: 'download', send: fetchGitProject }
  const PULL: RemoteCommand = { name: 'Pull', icon: 'download', send: pullGitProject, takesIn: 'merge' }
  const PULL_REBASE: RemoteCommand = {
    name: 'Pull (rebase)',
    icon: 'git-pull-request-arrow',
    send: pullGitProjectRebase,
    takesIn: 'rebase',
  }
  const PUSH: RemoteCommand = { name: 'Push', icon: 'upload', send: pushGitProject, sends: true }
  const SYNC: RemoteCommand = {
    name: 'Sync',
    icon: 'refresh-cw',
    send: syncGitProject,
    takesIn: 'merge',
    sends: true,
  }
  /**
   * If an agent is busy in the folder, returns 'waits': the backend then fetches commits but doesn't merge them, and the person
   * is asked first.
   */
  const newsFor = ({ projectId, worktreePath }: Checkout) =>
    describeAgentAtWork(projectId, '', worktreePath) ? 'waits' : undefined

  /** Whether to ask before contacting the remote, because it is already known that there are commits to merge. */
  const isKnownToWait = (checkout: Checkout, { asked, news }: GitExchange) =>
    news === 'waits' &&
    !asked &&
    !!summaryOf(checkout)?.behind &&
    !isDoneByItself() &&
    !hasOrders(checkout.path)

  /**
   * Asks before a command takes in commits that are already known, if an agent works on the same files. Returns how the command is
   * to be sent, or null if the person says no.
   */
  async function agreeFirst(
    checkout: Checkout,
    { takesIn }: RemoteCommand,
    how: ExchangeHow,
  ): Promise<ExchangeHow | null> {
    const { path, projectId, worktreePath } = checkout
    const { branch = shownBranch(checkout), bringsBack, withMerge, asked, news = newsFor(checkout) } = how
    const agreed = { branch, worktreePath, bringsBack, withMerge, asked, news }
    if (!takesIn || isAtRemote(checkout) || !isKnownToWait(checkout, agreed)) return agreed
    if (!(await askOnce(path, () => mayTakeIn(projectId, worktreePath, takesIn === 'rebase')))) return null
    return { ...agreed, asked: summaryOf(checkout)?.behind }
  }
  /** Sends a command once all queued ones are done. The outcome is null if the person stops it before. */
  async function sendOnce(
    checkout: Checkout,
    { name, send }: RemoteCommand,
    how: ExchangeHow,
  ): Promise<Sent> {
    const { path, projectId, worktreePath } = checkout
    const isCommitting = !worktreePath && store.state.git.committingProjectIds.has(projectId)
    const isAfterCommit = isCommitting || hasOrders(path)
    const isBusy = isAtRemote(checkout)
    const wait = offerRemoteStop(projectId, name, () => path)
    // If the same command is running already, that one reports its own end.
    const end = isBusy ? () => {} : followCommand(path, name, shownBranch(checkout))
    const before = summaryOf(checkout) ?? (await readSummary(checkout))
    await untilDone(path)
    const sent = { before, isAfterCommit, isStopped: wait.isStopped, end }
    if (wait.isStopped()) {
      wait.end()
      return { ...sent, outcome: null }
    }
    wait.begin()
    return { ...sent, outcome: await send(projectId, { silent: true, ...how }).finally(wait.end) }
  }
  /** Finds out how a command has ended. The repository may be in the middle of a merge, although the command failed or was stopped. */
  async function findEnd(checkout: Checkout, { before, isStopped, outcome }: Sent): Promise<RemoteEnd> {
    if (!outcome) return { kind: 'neverSent' }
    if (outcome.status !== 'failed') return { kind: outcome.status }
    const hasConflicts = outcome.reason === 'conflicts'
    // If there are conflicts, the repository is read again, because the stored state may be outdated while other commands run.
    const summary = hasConflicts ? await readSummary(checkout) : summaryOf(checkout)
    const operation = before?.operation ? null : summary?.operation
    // Although the command was stopped, a merge may still be in progress: aborting it would have lost changes.
    if ((isStopped() || outcome.reason === 'stopped') && !operation) return { kind: 'stopped' }
    if (operation && (hasConflicts || operation.conflictedPaths.length))
      return { kind: 'conflicts', operation }
    return { kind: 'failed', failure: outcome }
  }
  /**
   * Runs a command for the remote, and reports what changed. For that it compares the repository before and after, as earlier
   * counts may be outdated.
   */
  async function runRemote(checkout: Checkout, command: RemoteCommand, texts: RemoteTexts): Promise<boolean> {
    const { projectId, worktreePath } = checkout
    const isByItself = isDoneByItself()
    const how = await agreeFirst(checkout, command, texts)
    if (!how) return false
    const sent = await sendOnce(checkout, command, how)
    const { outcome } = sent
    const hasNews = outcome?.status === 'failed' && outcome.reason === 'newsWaits'
    if (!hasNews) return await tellEnd(checkout, command, texts, how, sent, isByItself)
    const goOn = async () => {
      const known = { ...how, news: 'known' } as const
      return tellEnd(checkout, command, texts, known, await sendOnce(checkout, command, known), isByItself)
    }
    if (isByItself) {
      // An automation can't be asked. Its pull fails if there are conflicts.
      if (!(await canTakeIn(projectId, worktreePath)))
        return await tellEnd(checkout, command, texts, how, sent, isByItself)
      sent.end(null)
      return await goOn()
    }
    sent.end(null)
    // A person who has already agreed to the merge is only asked again if the commits added since then cause conflicts.
    const isSure =
      (how.asked && (await canTakeIn(projectId, worktreePath))) ||
      (await mayTakeIn(projectId, worktreePath, command.takesIn === 'rebase'))
    return isSure ? await goOn() : false
  }
  /** Reports how a command has ended. Resolves to whether it did what was asked. */
  async function tellEnd(
    checkout: Checkout,
    command: RemoteCommand,
    texts: RemoteTexts,
    { branch }: ExchangeHow,
    sent: Sent,
    isByItself: boolean,
  ): Promise<boolean> {
    const { icon, name, sends, takesIn } = command
    const { path, projectId, worktreePath } = checkout
    // The toast names the project, because another project may be shown by the time the command ends.
    const ofProject = (text: string) =>
      store.state.data.projects.length > 1 ? `${nameOf(checkout)}: ${text}` : text
    const end = await findEnd(checkout, sent)
    if (end.kind === 'failed') {
      const { failure } = end
      const again = (how?: ExchangeHow) =>
        runRemote(checkout, command, { ...texts, branch, asked: undefined, news: undefined, ...how })
      const here = { branch, worktreePath }
      const pullAgain = takesIn === 'rebase' ? actions.pullWithRebase : actions.pull
      const remedies = [
        ...(await offerRemotes(failure.reason, path, branch, () => again())),
        ...findRemedies(failure.reason, {
          again: () => again(),
          bringBack: () => pullAgain(projectId, { bringsBack: true, ...here }),
          keep: () => again({ bringsBack: true }),
          drop: () => actions.pullWithRebase(projectId, here),
          merge: () => actions.pull(projectId, { withMerge: true, ...here }),
          sync: () => actions.sync(projectId, here),
        }),
      ]
      sent.end(failure.reason === 'unanswered' ? null : failure, remedies)
      tellFailed(path, icon, name, { ...failure, message: ofProject(failure.message) }, remedies)
      return false
    }
    sent.end(null)
    // Conflicts aren't reported as a failure, because the pane shows them.
    if (end.kind === 'conflicts' && worktreePath)
      tellLatest(path, 'warning', 'git-merge', `${name} paused on conflicts`, CONFLICTS_HINT)
    else if (end.kind === 'conflicts')
      tellConflicts(projectId, end.operation.kind === 'rebase' ? 'Rebase' : 'Merge', end.operation)
    if (end.kind === 'stopped' && sends)
      tellLatest(path, 'neutral', icon, `${name} stopped`, STOPPED_AT_REMOTE)
    if (end.kind === 'unsent' && isAtRemote(checkout)) {
      tell('neutral', icon, `${name} not started`, `${nameOf(checkout)} still waits for its remote.`)
      tellRemoteFirst(path)
    }
    if (end.kind !== 'done') return false
    const { before } = sent
    const after = summaryOf(checkout)
    const done = await texts.done(before, after, sent)
    const nothing = typeof texts.nothing === 'function' ? await texts.nothing() : texts.nothing
    const { title, description: told } = done
      ? { ...done, description: ofProject(done.description) }
      : nothing
    // A push changes no files. Files that changed at the same time aren't its result.
    const hasNewFiles = (takesIn || !sends) && hasMoved(before, after)
    const description = hasNewFiles ? addAgentAtWork(projectId, told, worktreePath) : told
    const next = done ? texts.actions?.() : nothing.actions
    tellLatest(path, done ? 'success' : 'neutral', icon, title, description, next)
    return done !== null || isByItself
  }
  function tellFailed(
    path: string,
    icon: string,
    name: string,
    failure: Failure,
    remedies: readonly CommandRemedy[],
  ): void {
    const { message, reason } = failure
    const failed = `${name} failed`
    if (reason === 'unanswered') tellLatest(path, 'warning', icon, withoutAnswer(failed), message)
    else tellLatest(path, 'error', icon, failed, message, toActions(remedies), failure)
  }
  const hasMoved = (before?: GitRepoSummary, after?: GitRepoSummary) => before?.headSha !== after?.headSha
  const countPushed = (outcome: Sent['outcome']) => (outcome?.status === 'done' && outcome.value?.pushed) || 0
  const remoteOf = (summary?: Pick<GitRepoSummary, 'upstream'>) =>
    summary?.upstream?.split('/')[0] ?? 'origin'
  /** Whether the push has published a renamed branch under its new name. Not if another branch is checked out by now. */
  const isPublishedAnew = (before?: GitRepoSummary, after?: GitRepoSummary) =>
    !!before?.upstream && after?.branch === before.branch && after.upstream !== before.upstream
  const branchOf = (summary?: GitRepoSummary) => (summary?.branch ? branchLabel(summary.branch) : 'HEAD')
  /** Names the remote of a push, which may differ from the upstream, as with a fork. */
  async function pushRemoteOf(cwd: string, before?: GitRepoSummary, after?: GitRepoSummary): Promise<string> {
    const branch = (before ?? after)?.branch
    const remote = branch && (await invokeBackend('get_git_push_remote', { cwd, branch }).catch(() => null))
    return remote || remoteOf(after)
  }
  async function describePushed(
    cwd: string,
    before: GitRepoSummary | undefined,
    after: GitRepoSummary | undefined,
    description: string,
  ): Promise<Told> {
    if (before?.pullRequestPush)
      return {
        title: before.pullRequestPush === 'fork' ? 'Pushed to fork' : 'Pushed',
        description: `The pull request has all commits of ${branchOf(before)}.`,
      }
    return { title: `Pushed to ${await pushRemoteOf(cwd, before, after)}`, description }
  }

  function push(projectId: string, how: ExchangeHow = {}): Promise<boolean> {
    const checkout = checkoutOf(projectId, how)
    const { path } = checkout
    const { branch = shownBranch(checkout) } = how
    if (path && branch) void askBranchPullRequest(projectId, path, branch)
    return runRemote(checkout, PUSH, {
      ...how,
      branch,
      nothing: async () => ({
        title: 'Nothing to push',
        description: `${nameOf(checkout)} is already in sync with ${await pushRemoteOf(path, summaryOf(checkout))}.`,
      }),
      done(before, after, { outcome }) {
        if (before?.pullRequestPush) return describePushed(path, before, after, '')
        const count = countPushed(outcome)
        const isNew = !before?.upstream || isPublishedAnew(before, after)
        if (!count && !isNew) return null
        // The message uses the branch's full name, which others see at the remote.
        const { branches } = store.getGitRepoSnapshot(projectId) ?? {}
        const left = isNew ? describeLeftBehind(before?.upstream, branches) : ''
        const what = isNew
          ? `Published ${(before ?? after)?.branch ?? 'HEAD'}`
          : `${pluralizeCount(count, 'commit')} pushed from ${branchOf(before)}`
        return describePushed(path, before, after, `${what}.${left}`)
      },
      actions: () =>
        canCreateEnvPullRequest(store.state, projectId, { branch: branch ?? null })
          ? [
              {
                label: 'Create pull request',
                icon: 'i-lucide-git-pull-request',
                color: 'neutral',
                onClick: () => void openPullRequestCreate(projectId, path),
              },
            ]
          : undefined,
    })
  }

  const upToDate = (checkout: Checkout, verb: string): Told => ({
    title: 'Already up to date',
    description: `${nameOf(checkout)} has no remote commits to ${verb}.`,
  })
  const actions: GitActions = {
    async initRepository(projectId: string): Promise<void> {
      try {
        await store.initGitRepository(projectId)
      } catch (error) {
        tell('error', 'circle-alert', 'Action failed', toErrorMessage(error))
      }
    },
    pull: (projectId, how) =>
      runRemote(checkoutOf(projectId, how), PULL, {
        ...how,
        nothing: upToDate(checkoutOf(projectId, how), 'pull'),
        done: (before, after) =>
          hasMoved(before, after)
            ? {
                title: `Pulled from ${remoteOf(after)}`,
                description: before?.behind
                  ? `${pluralizeCount(before.behind, 'commit')} merged into ${branchOf(after)}.`
                  : `${branchOf(after)} is up to date.`,
              }
            : null,
      }),
    pullWithRebase: (projectId, how) =>
      runRemote(checkoutOf(projectId, how), PULL_REBASE, {
        ...how,
        nothing: upToDate(checkoutOf(projectId, how), 'replay'),
        done: (before, after) =>
          hasMoved(before, after)
            ? {
                title: 'Pulled with rebase',
                description: `Replayed local commits on top of ${before?.behind ? `${pluralizeCount(before.behind, 'commit')} from ` : ''}${remoteOf(after)} · now at ${branchOf(after)}.`,
              }
            : null,
      }),
    push,
    async sync(projectId, how = {}) {
      const checkout = checkoutOf(projectId, how)
      const lacksUpstream = () => !!summaryOf(checkout)?.branch && summaryOf(checkout)?.upstream === null
      // A sync doesn't push a branch that the remote lacks. A fetch reports that, and offers to publish the branch. It may also find that
      // a colleague has pushed the branch again.
      if (lacksUpstream()) {
        const isFetched = await actions.fetch(projectId, how)
        if (lacksUpstream()) return isFetched
      }
      return await runRemote(checkout, SYNC, {
        ...how,
        nothing: {
          title: 'Already in sync',
          description: `${nameOf(checkout)} has no commits to pull or push.`,
        },
        done(before, after, { isAfterCommit, outcome }) {
          const { behind = 0 } = before ?? {}
          const isMoved = hasMoved(before, after)
          const pushed = countPushed(outcome)
          const isNew = isPublishedAnew(before, after)
          const { branches } = store.getGitRepoSnapshot(projectId) ?? {}
          const left = isNew ? `.${describeLeftBehind(before?.upstream, branches)}` : ''
          const parts = [
            isMoved && behind > 0 && `pulled ${pluralizeCount(behind, 'commit')}`,
            isMoved && !behind && !isAfterCommit && 'pulled',
            isNew
              ? `published ${branchOf(after)}`
              : pushed > 0 && `pushed ${pluralizeCount(pushed, 'commit')}`,
          ].filter(Boolean)
          return parts.length
            ? { title: `Synced with ${remoteOf(after)}`, description: `${parts.join(' · ')}${left}` }
            : null
        },
      })
    },
    fetch(projectId, { worktreePath } = {}) {
      const checkout = checkoutOf(projectId, { worktreePath })
      // Called after the fetch, which may find that the branch was deleted at the remote.
      async function describeNothing(): Promise<Nothing> {
        const { branch, pullRequestPush, upstream } = summaryOf(checkout) ?? {}
        const publish = {
          label: pullRequestPush ? pullPushLabel(pullRequestPush) : 'Publish',
          color: 'neutral',
          onClick: () => void push(projectId, { branch, worktreePath }),
        } as const
        const ofPull =
          pullRequestPush === 'blocked'
            ? { description: "This PR is from a fork you can't push to" }
            : { description: 'Its new commits can be taken in from its own pane.', actions: [publish] }
        if (pullRequestPush) return { title: `${branch} belongs to a pull request`, ...ofPull }
        const former = store
          .getGitRepoSnapshot(projectId)
          ?.branches?.find(({ shortName }) => shortName === branch)
        if (branch && upstream === null)
          return {
            ...(former?.gone
              ? {
                  title: 'Not at the remote',
                  description: `There is no ${former.upstream}, perhaps since a merge. ${branch} is still on this computer.`,
                }
              : { title: 'Not published yet', description: `${branch} is only on this computer.` }),
            actions: [publish],
          }
        // The message names the branch, because others may have new commits, which are shown in their rows.
        return {
          title: 'Up to date',
          description: `${branch ?? 'HEAD'} has no new commits on ${remoteOf(summaryOf(checkout))}.`,
        }
      }
      return runRemote(checkout, FETCH, {
        worktreePath,
        nothing: describeNothing,
        done(before, after) {
          const count = Math.max(0, (after?.behind ?? 0) - (before?.behind ?? 0))
          return count
            ? {
                title: `Fetched from ${remoteOf(after)}`,
                description: `${pluralizeCount(count, 'commit')} now available to pull.`,
              }
            : null
        },
      })
    },
  }
  return actions
}
