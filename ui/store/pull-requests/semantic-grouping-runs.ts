/*
 * Finds and follows the AI session that groups a pull request's changes. A binding is turned into
 * the place the backend searches by, the backend names a run, and the session's view is then read
 * separately and checked against that run. Reading a known run looks at the view's status first
 * and repeats the search only if the status isn't in flight.
 */
import type { AiSessionView } from '@shared/ai/session-records.ts'
import type { SemanticGroupingRun } from '@shared/pull-requests/semantic-grouping.ts'
import type { PullRequestBinding, PullRequestDiffBinding } from '@shared/workspace/pane-binding-types.ts'
import type { PullRequestName } from '@shared/pull-requests/pull-request-id.ts'
import { withProjectForgeOrigin } from '@/model/pull-requests/references.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { state } from '../app/state.ts'

export type GroupedPullRequest = PullRequestBinding | PullRequestDiffBinding
export function groupingPlace(binding: GroupedPullRequest): PullRequestName & { cwd: string } {
  const { cwd, forge, instance, number, repoFullName } = withProjectForgeOrigin(state, binding)
  // The instance is passed on only together with a forge, and a missing folder becomes an empty
  // string.
  return { cwd: cwd ?? '', repoFullName, number, ...(forge && { forge, instance }) }
}
export interface FoundGroupingRun extends SemanticGroupingRun {
  view: AiSessionView
  update: boolean
}

const IN_FLIGHT = ['submitted', 'streaming', 'cancelling', 'awaiting-input', 'authenticating']

export const isGroupingInFlight = (status: string): boolean => IN_FLIGHT.includes(status)

/**
 * A view without a backend session id gives null, because that id becomes the run's key.
 */
const toFound = (view: AiSessionView): FoundGroupingRun | null =>
  view.backendSessionId === null
    ? null
    : {
        sessionKey: view.backendSessionId,
        threadId: view.threadId,
        view,
        update: !!view.link?.pullRequestBaseSnapshotId,
      }

/** Finds the agent that is currently grouping the pull request's changes. It may have been started in another window. */
export async function findSemanticGroupingRun(binding: GroupedPullRequest): Promise<FoundGroupingRun | null> {
  const found = await invokeBackend('find_pull_request_semantic_grouping_run', groupingPlace(binding))
  const view = found && (await invokeBackend('get_ai_session_view', { threadId: found.threadId }))
  // The view is read after the search, so it may be newer: for revision 7, a view at 9 is accepted
  // and one at 6 is not. If no run was found, these comparisons all hold, undefined with undefined
  // and 0 with 0, so the return also has to check view.
  const isSame =
    view?.backendSessionId === found?.sessionKey &&
    view?.viewEpoch === found?.viewEpoch &&
    (view?.revision ?? 0) >= (found?.revision ?? 0)
  return view && isSame ? toFound(view) : null
}
export async function readSemanticGroupingRun(
  binding: GroupedPullRequest,
  { threadId }: SemanticGroupingRun,
): Promise<{ view: AiSessionView | null; isOver: boolean }> {
  const view = await invokeBackend('get_ai_session_view', { threadId })
  if (view && isGroupingInFlight(view.status)) return { view, isOver: false }
  // The agent looks idle between its start and its first prompt, so the backend is asked whether it is finished.
  const found = await findSemanticGroupingRun(binding)
  // Finding no run, or one on another thread, counts as over.
  return { view, isOver: found?.threadId !== threadId }
}
