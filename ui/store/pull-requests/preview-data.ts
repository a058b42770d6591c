/*
 * Fills in the data behind small previews of a pull request or its diff. The shared state is
 * checked first, and the store is asked just for those parts that are missing there.
 */
import { boundPullRequestId } from '@/model/pull-requests/references.ts'
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import { pullRequestKey } from '@/model/app/keys.ts'
import { hasBackend } from '@/platform/backend-bridge.ts'
import { state } from '../app/state.ts'
import { usePullRequests } from './pull-requests-area.ts'

/** Data already requested for previews. Each preview loads its data only once, so that previews don't poll the forge. */
const requested = new Set<string>()

export function ensureTinyPanePullRequestData({ binding }: Pick<LayoutLeaf, 'binding'>): void {
  // Without a backend, nothing is noted in `requested`, so a later call can still load.
  if ((binding?.kind !== 'pullRequest' && binding?.kind !== 'pullRequestDiff') || !hasBackend()) return
  const { projectId } = binding
  const pullId = boundPullRequestId(state, binding)
  const key = pullRequestKey(projectId, pullId)
  if (requested.has(key)) return
  // Noted before the requests start: a preview shown meanwhile doesn't repeat them, and neither
  // does one shown after a failure.
  requested.add(key)
  const store = usePullRequests()
  const { checksByKey, detailsByKey, reviewThreadsByKey, viewedFilesByKey } = state.pullRequests
  if (!detailsByKey[key]) void store.loadPullRequest(projectId, pullId)
  if (!checksByKey[key]) void store.loadPullRequestChecks(projectId, pullId)
  if (!reviewThreadsByKey[key]) void store.loadPullRequestReviewThreads(projectId, pullId)
  if (!viewedFilesByKey[key]) void store.loadPullRequestViewedFiles(projectId, pullId)
}
