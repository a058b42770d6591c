/*
 * Works out the text on pull request tabs, preferring the loaded title over the label stored in
 * the tab's binding. One path looks up a binding's pull request in the state and gives null while
 * it is unknown. The other starts from a given detail, finds the tabs bound to the same id and
 * stores the new label in their layout. Both paths match by the bound pull request id and share
 * one function that chooses between title and stored label.
 */
import { boundPullRequestId, withProjectForgeOrigin } from './references.ts'
import type { ForgeCapabilities } from '@shared/pull-requests/forge-accounts.ts'
import { pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { PullRequestDetail, PullRequestSummary } from '@shared/pull-requests/records.ts'
import type { PullRequestBinding, PullRequestDiffBinding } from '@shared/workspace/pane-binding-types.ts'
import type { AppState } from '../app/app-state.ts'
import { formatPullRequestTabLabel, wordsOfForge } from './formatters.ts'
import { findPullRequestSummary, unwrapPullRequestSummary } from './summaries.ts'

type Capabilities = Pick<ForgeCapabilities, 'terminology'> | null | undefined

/**
 * Trimming serves only the test for a blank title; the formatter gets the title as it is.
 */
function getPullRequestTabLabel(
  binding: Pick<PullRequestBinding, 'label'>,
  known: PullRequestDetail | PullRequestSummary | null,
  capabilities: Capabilities,
): string {
  const summary = unwrapPullRequestSummary(known)
  return summary?.title.trim()
    ? formatPullRequestTabLabel(capabilities, summary.number, summary.title)
    : binding.label
}

/** The label for a pull request's tab; null until the pull request is loaded. */
export function findPullRequestTabLabel(
  state: Pick<AppState, 'data' | 'pullRequests'>,
  binding: PullRequestBinding | PullRequestDiffBinding,
): string | null {
  const known = findPullRequestSummary(state, binding.projectId, boundPullRequestId(state, binding))
  if (!known) return null
  return getPullRequestTabLabel(binding, known, wordsOfForge(withProjectForgeOrigin(state, binding)))
}

/** Updates the labels of tabs that contain only this pull request. */
export function refreshPullRequestTabLabels(
  state: Pick<AppState, 'data' | 'pullRequests' | 'tabs'>,
  detail: PullRequestDetail,
): void {
  const { tabs } = state
  const { number, repoFullName } = detail.summary
  // The summary's repository and number come after the spread, so they win over fields of the same
  // name in the detail.
  const pullId = pullRequestId({ ...detail, repoFullName, number })
  for (const tab of tabs) {
    const { kind, root } = tab
    const binding = kind === 'workspace' && root?.kind === 'terminal' ? root.binding : null
    // A null binding has an undefined kind here, so tabs of another kind or with another root are
    // skipped as well.
    if (binding?.kind !== 'pullRequest' && binding?.kind !== 'pullRequestDiff') continue
    if (boundPullRequestId(state, binding) !== pullId) continue
    const label = getPullRequestTabLabel(binding, detail, wordsOfForge(detail))
    // The layout is replaced, because layouts are immutable.
    if (binding.label !== label) tab.root = { ...root!, binding: { ...binding, label } } as typeof root
  }
}
