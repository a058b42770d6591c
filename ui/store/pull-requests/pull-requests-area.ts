/*
 * Builds the pull request area of the store from parts that share one context, which resolves
 * project folders and runs the reads. The order of construction matters: actions need the reads,
 * and updates need the functions of reads, actions and viewed files. Results go into the shared
 * app state, while backend events go to the updates, the branch statuses and the shared comments.
 * Open panes register a demand by folder, and removing a project forgets its running reads, its
 * actions and its stored pull requests.
 */
import type { AppState } from '@/model/app/app-state.ts'
import { pullRequestKey } from '@/model/app/keys.ts'
import type { StoreArea } from '../app/store-area.ts'
import { lateArea } from '../late-area.ts'
import { createPullRequestActionReads } from './actions.ts'
import { createBranchStatuses } from './branch-status.ts'
import { createCommitChecks } from './commit-checks.ts'
import { createPullRequestCreation, type PullRequestCreationStore } from './creation.ts'
import {
  acquirePullRequestPaneDemand,
  releasePullRequestPaneDemand,
  reregisterPullRequestPanes,
} from './demand-registry.ts'
import { followForgeAccounts } from './follow-accounts.ts'
import { createForgeRepositories } from './forge-repositories.ts'
import { followNewRemotes } from './follow-remotes.ts'
import { forgetProjectPullRequests } from './forget.ts'
import { createLastViewed } from './last-viewed.ts'
import type { PullRequestsOperations } from './pull-request-operations.ts'
import { createPullRequestReads } from './reads.ts'
import { createSharedComments } from './shared-comments.ts'
import { createPullRequestStoreContext } from './store-context.ts'
import { createPullRequestUpdates } from './updates.ts'
import { createPullRequestViewedFiles } from './viewed-files.ts'
import { createPullRequestWrites } from './writes.ts'

function createPullRequestsArea(
  state: AppState,
  store: PullRequestCreationStore,
): StoreArea<PullRequestsOperations> {
  const context = createPullRequestStoreContext(state, store)
  const lastViewed = createLastViewed(state)
  const reads = createPullRequestReads(context)
  const actions = createPullRequestActionReads(context, reads)
  const viewedFiles = createPullRequestViewedFiles(context)
  const updates = createPullRequestUpdates(context, { ...reads, ...actions, ...viewedFiles })

  const branches = createBranchStatuses(context)
  const repositories = createForgeRepositories(context)
  const comments = createSharedComments(state)
  followForgeAccounts(state, { ...reads, ...repositories })
  followNewRemotes(state, repositories)

  /** The project's folder for each visible pull request. It is needed when a pane is closed after its project was removed. */
  const shownAt = new Map<string, string>()

  function forgetPullRequestProject(projectId: string): void {
    // The project's token is dropped here, so an answer still on its way fails the context's check
    // before publishing. Otherwise it could put back data of a project that has just been
    // forgotten.
    context.forgetReads(projectId)
    actions.forgetPullRequestActions(projectId)
    forgetProjectPullRequests(state, projectId)
  }
  return {
    operations: {
      ...repositories,
      ...reads,
      ...actions,
      ...viewedFiles,
      ...createPullRequestWrites(context, { ...reads, ...actions, ...lastViewed }),
      ...updates.operations,
      ...lastViewed,
      ...createPullRequestCreation(state, store),
      ...createCommitChecks(context),
      ...branches.operations,
      forgetPullRequestProject,
      registerPullRequestPane(projectId, pullId, families) {
        const cwd = store.getProjectById(projectId)?.path
        // Demand is registered by folder, so a project without one registers nothing. The matching
        // unregister call then finds no folder either, unless an earlier pane recorded one for the
        // same pull request.
        if (!cwd) return
        shownAt.set(pullRequestKey(projectId, pullId), cwd)
        acquirePullRequestPaneDemand(cwd, pullId, families)
      },
      unregisterPullRequestPane(projectId, pullId, families) {
        const cwd = shownAt.get(pullRequestKey(projectId, pullId))
        // The entry stays in the map after the release, because another pane on the same pull
        // request needs the folder for its own release.
        if (cwd) releasePullRequestPaneDemand(cwd, pullId, families)
      },
      reregisterPullRequestPanes,
    },
    events: { ...updates.events, ...branches.events, 'git:pull-request-comment-draft': comments.hear },
    loads: {
      declare: [reregisterPullRequestPanes],
      load: [
        updates.operations.loadPullRequestAvailability,
        updates.operations.loadPullRequestPollStatus,
        comments.load,
      ],
      refresh: [({ reason }) => reason !== 'start' && updates.operations.reloadLoadedPullRequests()],
    },
    // A move keeps the cached pull requests. Requests begun in the old folder can't publish any
    // more, as the context compares the project's current path with the one it started from.
    followProject({ kind, projectId }) {
      if (kind === 'removed') forgetPullRequestProject(projectId)
      // A moved project may have another remote, so its repository is determined again.
      if (kind === 'relocated') delete state.pullRequests.forgeRepoByProjectId[projectId]
    },
  }
}

export const usePullRequests = lateArea(createPullRequestsArea)
