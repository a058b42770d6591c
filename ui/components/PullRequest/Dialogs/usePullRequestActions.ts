/*
 * Provides the actions on a pull request, each resolving to whether it succeeded. Most pass
 * through guard and then run, which belong to one flow per call of the composable, while labels,
 * assignees and reviewers use run alone. Merging, closing and editing first read the pull request
 * or its permitted actions, then open a dialog or ask a question, and write only after the person
 * agrees. What was entered in the merge and edit dialogs is kept in the shared drafts and removed
 * once the write has succeeded.
 */
import type { PullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import { useOverlay } from '@nuxt/ui/composables'
import { forgeDisplayName } from '@shared/forge-refs.ts'
import { worktreePathOfEnvId } from '@shared/project-envs.ts'
import type {
  PullRequestCommit,
  PullRequestDetail,
  PullRequestMergeRequest,
} from '@shared/pull-requests/records.ts'
import { describeLeftOut } from '@/model/pull-requests/checkouts/left-out.ts'
import { formatPullRequestNoun } from '@/model/pull-requests/formatters.ts'
import { formatPullRequestNumber, shortPullRequestReference } from '@/model/pull-requests/references.ts'
import { useToastQueue } from '@/platform/backend-bridge.ts'
import type { Toast } from '@/platform/toast-queue.ts'
import { askConfirmation, pickConfirmationProps } from '@/store/app/confirmation.ts'
import { getProjectForgeCapabilities } from '@/store/forges/forge-capabilities.ts'
import { projectForgeLabel } from '@/store/forges/forge-repos.ts'
import { usePullRequestCheckoutSync } from '@/store/pull-requests/checkout-sync.ts'
import { findPullRequestEnvId } from '@/store/pull-requests/pull-request-envs.ts'
import type { PullRequestWriteOperations } from '@/store/pull-requests/pull-request-operations.ts'
import { usePullRequests } from '@/store/pull-requests/pull-requests-area.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { createPullRequestActionFlow } from '../pull-request-action-flow.ts'
import PullRequestEditDialog from './PullRequestEditDialog.vue'
import PullRequestMergeDialog from './PullRequestMergeDialog.vue'
import { unsentText, type WrittenEdit, type WrittenMerge } from './unsent-texts.ts'

/** Runs an action, and returns whether it succeeded. A toast reports failures. */
type Act<Extra extends unknown[] = []> = (
  projectId: string,
  pullId: PullRequestId,
  ...extra: Extra
) => Promise<boolean>
/**
 * Null or undefined means that the caller doesn't know the commits, so prepareMerge looks them up.
 * An empty list counts as known.
 */
type Commits = readonly PullRequestCommit[] | null

export interface PullRequestActionCalls {
  merge: Act<[commits?: Commits]>
  enableAutoMerge: Act<[commits?: Commits]>
  disableAutoMerge: Act
  markReady: Act
  convertToDraft: Act
  close: Act
  reopen: Act
  edit: Act<[branches: readonly string[]]>
  setLabels: Act<[names: string[]]>
  setAssignees: Act<[logins: string[]]>
  setReviewers: Act<[logins: string[]]>
  postComment: Act<[body: string]>
}

export function usePullRequestActions(): PullRequestActionCalls {
  const app = useVelmora()
  const store = usePullRequests()
  const overlay = useOverlay()
  const toasts = useToastQueue()
  const { readCheckouts } = usePullRequestCheckoutSync()
  const { guard, refuse, run } = createPullRequestActionFlow(toasts)

  const nounOf = (projectId: string) =>
    formatPullRequestNoun(getProjectForgeCapabilities(app.state, projectId))
  // Callers return its result directly, so an unreadable pull request ends the action before
  // anything is written.
  const refuseUnreadable = (projectId: string) =>
    refuse(
      `This ${nounOf(projectId)} could not be read from ${projectForgeLabel(projectId)}, so nothing was changed.`,
    )
  // Loads only if the store has nothing, so the result can be older than what the forge has. Where
  // that matters, as in readBody of the edit action, the load is forced instead.
  const getOrLoad = async (projectId: string, pullId: PullRequestId) =>
    store.getPullRequest(projectId, pullId) ?? (await store.loadPullRequest(projectId, pullId))

  /**
   * Returns a warning if the pull request's branch has commits or changes on this computer that weren't pushed, because the merge
   * leaves them out.
   */
  async function describeUnpushed(projectId: string, pullId: PullRequestId): Promise<string> {
    const status = await readCheckouts(projectId, pullId)
    // An unknown status doesn't stop the merge. The doubt becomes part of the question, so the
    // person can decide.
    if (!status) return "It isn't known whether this computer has more work of it, which wouldn't be merged."
    // Checkouts settle the warning by themselves. The local branches are consulted only if there
    // are none.
    if (status.checkouts.length) return describeLeftOut(status.checkouts)
    const branch = store.getPullRequest(projectId, pullId)?.headRef
    const branches = await app.listGitBranches(app.getProjectById(projectId)?.path ?? '')
    const local = branches.find(({ kind, shortName }) => kind === 'local' && shortName === branch)
    // A local branch without an upstream has nothing to be compared with, so it gives no warning.
    // The same goes for a head branch that has no local counterpart.
    if (!branch || !local?.upstream) return ''
    // No checkout was found at this point, so there are no uncommitted changes to report and dirty
    // is false. For a local branch `fix` that is 2 commits ahead, the entry is { branch: 'fix',
    // localAhead: 2, dirty: false }.
    return describeLeftOut([{ branch, localAhead: local.ahead ?? 0, dirty: false }])
  }
  /** Names open requests that are based on this one's branch, because a forge may close them when that is deleted. */
  async function describeBasedOn(
    projectId: string,
    { headRef, isCrossRepository }: PullRequestDetail,
  ): Promise<string> {
    // The branch of a fork is no base for requests here.
    if (isCrossRepository) return ''
    // The refresh is forced because a request that was based on this branch only recently could be
    // missing from a stored list.
    const list = await store.loadPullRequests(projectId, 'allOpen', { forceRefresh: true })
    const based = list?.pullRequests.filter(({ baseRef }) => baseRef === headRef) ?? []
    // If the list couldn't be loaded, `based` is empty and the callback never runs, so `list!` is
    // not reached with a missing list.
    const names = based.map(({ number }) => formatPullRequestNumber(list!, number)).join(', ')
    // Without matches the joined names are '', which is returned as it is and later dropped from
    // the question.
    return names && `Based on its branch: ${names}. The forge may close that when the branch is deleted.`
  }
  // Checks that the merge is allowed, lets the person choose in the dialog and returns that choice
  // together with `forget`. A falsy result means that nothing may be sent, whether the action was
  // refused or the dialog was closed. The intent selects the permission to check, the question to
  // ask and whether a worktree can be offered for deletion.
  async function prepareMerge(
    projectId: string,
    pullId: PullRequestId,
    intent: 'merge' | 'autoMerge',
    knownCommits: Commits = null,
  ) {
    const [actions, pullRequest] = await Promise.all([
      store.loadPullRequestActions(projectId, pullId),
      getOrLoad(projectId, pullId),
    ])
    if (!actions || !pullRequest) return refuseUnreadable(projectId)
    const noun = nounOf(projectId)
    if (intent === 'merge' && !actions.canMerge) {
      // The first text that applies wins: the given reason, then the note that the forge is still
      // checking, then the general refusal.
      const title =
        actions.mergeBlockedReason ||
        (actions.mergeabilityChecking
          ? `${forgeDisplayName(pullRequest)} is still working out whether this ${noun} can be merged.`
          : `This ${noun} cannot be merged right now.`)
      toasts.add({ title, icon: 'i-lucide-git-merge', color: 'warning' })
      return false
    }
    if (intent === 'autoMerge' && !actions.canEnableAutoMerge)
      return refuse(`This ${noun} cannot be queued for auto-merge right now.`)
    // Takes the caller's commits first, then the stored ones, and loads them only as a last
    // resort. With `??` an empty list is kept and doesn't cause a load.
    const commits =
      knownCommits ??
      store.getPullRequestCommits(projectId, pullId) ??
      (await store.loadPullRequestCommits(projectId, pullId))
    const dialog = overlay.create(PullRequestMergeDialog, { destroyOnClose: true })
    // The key contains the project and the pull request, so texts of two pull requests don't mix.
    // The 'merge' part keeps this text apart from that of the edit dialog.
    const unsent = unsentText<WrittenMerge>('merge', projectId, pullId)
    const choice = await dialog.open({
      pullRequest,
      commits,
      methods: actions.mergeMethods,
      actions,
      // The merged branch's worktree is offered for deletion. A merge that waits for its conditions may still need it.
      envId: intent === 'merge' && !actions.mergesLater ? findPullRequestEnvId(projectId, pullId) : null,
      intent,
      written: unsent.read(),
      onKeep: unsent.keep,
      // Takes the request from the dialog, because the chosen deleteBranch decides whether
      // requests based on the branch are looked up and named.
      async confirmAction({ deleteBranch }: PullRequestMergeRequest) {
        const question =
          intent === 'merge'
            ? pickConfirmationProps(actions.mergeConfirmation)
            : {
                title: `Enable auto-merge for ${noun} ${shortPullRequestReference(pullId)}?`,
                description: `${forgeDisplayName(pullRequest)} merges it into ${pullRequest.baseRef} as soon as all requirements are met.`,
                confirmLabel: 'Enable auto-merge',
              }
        // The parts stay in this order: unpushed work, the question's own text, then requests
        // based on the branch. The filter removes '', undefined and false, so an absent part
        // leaves neither a stray word nor a double space.
        const description = [
          await describeUnpushed(projectId, pullId),
          question.description,
          deleteBranch && (await describeBasedOn(projectId, pullRequest)),
        ]
          .filter(Boolean)
          .join(' ')
        // An answer can also be 'secondary', which is truthy. The comparison with true keeps it
        // from counting as consent.
        return (await askConfirmation({ ...question, description })) === true
      },
    }).result
    // Passes on a missing choice unchanged. Otherwise the caller must call `forget` after the
    // write, and not before, so that a failed request leaves the text for the next attempt.
    return choice && { ...choice, forget: () => unsent.keep(null) }
  }

  /** Reports success in a toast: in a list of pull requests nothing else shows it, and the forge may be slow. */
  function tellDone(
    projectId: string,
    pullId: PullRequestId,
    what: string,
    actions?: Toast['actions'],
  ): void {
    // If the store no longer has the pull request, the description is undefined and the toast
    // shows just the title.
    toasts.add({
      title: `${what} ${shortPullRequestReference(pullId)}`,
      description: store.getPullRequest(projectId, pullId)?.summary.title,
      icon: 'i-lucide-git-pull-request',
      color: 'success',
      ...(actions && { actions }),
    })
  }

  // Turns a store write that needs no dialog into an action. The write's own result is dropped,
  // because callers only learn whether it succeeded. Use inTurn instead where a second call must
  // not be held back by the first.
  const plain =
    <Extra extends unknown[]>(
      action: string,
      write: (projectId: string, pullId: PullRequestId, ...extra: Extra) => Promise<unknown>,
    ): Act<Extra> =>
    (projectId, pullId, ...extra) =>
      guard(action, projectId, pullId, () =>
        run(action, projectId, pullId, () => write(projectId, pullId, ...extra)),
      )

  /** Runs an action even while an earlier one is running. The backend applies these changes one after another. */
  const inTurn =
    (
      action: string,
      write: (projectId: string, pullId: PullRequestId, names: string[]) => Promise<unknown>,
    ) =>
    (projectId: string, pullId: PullRequestId, names: string[]) =>
      run(action, projectId, pullId, () => write(projectId, pullId, names))

  // Has a name of its own because the toast shown after closing calls it too.
  const reopen = plain('reopen', async (projectId, pullId) => {
    await store.reopenPullRequest(projectId, pullId)
    tellDone(projectId, pullId, 'Reopened')
  })

  return {
    merge: (projectId, pullId, commits) =>
      guard('merge', projectId, pullId, async () => {
        const choice = await prepareMerge(projectId, pullId, 'merge', commits)
        if (!choice) return false
        // Stays undefined if the merge request fails, so none of the follow-up steps below happen
        // then.
        let reply: Awaited<ReturnType<PullRequestWriteOperations['mergePullRequest']>> | undefined
        const isDone = await run('merge', projectId, pullId, async () => {
          reply = await store.mergePullRequest(projectId, pullId, choice.request)
          // Comes after the awaited merge, so a rejected request skips it and the text remains.
          choice.forget()
        })
        // The merge went through in this case and only the deletion of the branch failed, so a
        // warning takes the place of the success toast.
        if (reply?.headBranchDeleteError)
          toasts.add({
            title: `Merged, but the branch could not be deleted: ${reply.headBranchDeleteError}`,
            icon: 'i-lucide-git-merge',
            color: 'warning',
          })
        else if (reply)
          tellDone(projectId, pullId, reply.pullRequest.summary.merged ? 'Merged' : 'In the merge queue:')
        // A pull request that has only entered a merge queue isn't merged yet and may still need
        // its worktree. It is therefore kept even if its deletion was chosen.
        if (reply?.pullRequest.summary.merged && choice.deleteLocalEnv) {
          // The environment is looked up after the merge, not taken from the dialog. If no
          // worktree path results, nothing is deleted.
          const path = worktreePathOfEnvId(findPullRequestEnvId(projectId, pullId))
          if (path)
            await run('deleteEnvironment', projectId, pullId, () => app.deleteGitWorktree(projectId, path))
        }
        // This is the result of the merge alone. Whether the worktree could be deleted doesn't
        // change it.
        return isDone
      }),
    enableAutoMerge: (projectId, pullId, commits) =>
      guard('autoMerge', projectId, pullId, async () => {
        const choice = await prepareMerge(projectId, pullId, 'autoMerge', commits)
        if (!choice) return false
        return run('autoMerge', projectId, pullId, async () => {
          await store.enablePullRequestAutoMerge(projectId, pullId, choice.request)
          // Forgetting the text and reporting success both wait for the request, so a failure does
          // neither.
          choice.forget()
          tellDone(projectId, pullId, 'Auto-merge enabled for')
        })
      }),
    disableAutoMerge: plain('disableAutoMerge', store.disablePullRequestAutoMerge),
    markReady: plain('ready', store.markPullRequestReady),
    convertToDraft: plain('convertToDraft', store.convertPullRequestToDraft),
    close: (projectId, pullId) =>
      guard('close', projectId, pullId, async () => {
        const actions = await store.loadPullRequestActions(projectId, pullId)
        if (!actions) return refuseUnreadable(projectId)
        if (!actions.canClose)
          return refuse(`This ${nounOf(projectId)} is not open, so there is nothing to close.`)
        // Nothing is sent unless the answer is exactly true.
        if ((await askConfirmation(pickConfirmationProps(actions.closeConfirmation))) !== true) return false
        return run('close', projectId, pullId, async () => {
          await store.closePullRequest(projectId, pullId)
          // A closed pull request disappears from the lists of open ones, so the toast offers to reopen it. Some forges can't do that.
          const again: Toast['actions'] = [
            {
              label: 'Reopen',
              color: 'neutral',
              variant: 'outline',
              onClick: () => void reopen(projectId, pullId),
            },
          ]
          // Read after closing, because `actions` above was loaded while the pull request was
          // still open. If the store has no actions, the toast comes without the button.
          const canReopen = store.getPullRequestActions(projectId, pullId)?.canReopen
          tellDone(projectId, pullId, 'Closed', canReopen ? again : undefined)
        })
      }),
    reopen,
    edit: (projectId, pullId, branches) =>
      guard('edit', projectId, pullId, async () => {
        const pullRequest = await getOrLoad(projectId, pullId)
        if (!pullRequest) return refuseUnreadable(projectId)
        const unsent = unsentText<WrittenEdit>('edit', projectId, pullId)
        const dialog = overlay.create(PullRequestEditDialog, { destroyOnClose: true })
        const edit = await dialog.open({
          pullRequest,
          branches,
          written: unsent.read(),
          onKeep: unsent.keep,
          async readBody() {
            const now = await store.loadPullRequest(projectId, pullId, { forceRefresh: true })
            // A failed load passes through as a missing value, while a pull request without a
            // description gives ''. The dialog can thus tell "unreadable" from "empty".
            return now && (now.body ?? '')
          },
          async saveAction(changes) {
            const isSaved = await run('edit', projectId, pullId, () =>
              store.updatePullRequest(projectId, pullId, changes),
            )
            // Remove the stored text here, because the dialog may have been closed meanwhile.
            if (isSaved) unsent.keep(null)
            // Tells the dialog whether the save worked. A failed save leaves the stored text in
            // place.
            return isSaved
          },
        }).result
        // Closing the dialog without a result counts as not edited.
        return !!edit
      }),
    setLabels: inTurn('labels', store.setPullRequestLabels),
    setAssignees: inTurn('assignees', store.setPullRequestAssignees),
    setReviewers: inTurn('reviewers', store.setPullRequestReviewers),
    // A body of nothing but whitespace gives false without a request. Any other body is sent as
    // written, not trimmed.
    postComment: async (projectId, pullId, body) =>
      !!body.trim() &&
      guard('comment', projectId, pullId, () =>
        run('comment', projectId, pullId, () => store.commentOnPullRequest(projectId, pullId, body)),
      ),
  }
}
