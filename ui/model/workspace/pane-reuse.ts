/*
 * Looks for an open tab that already shows what a binding asks for and returns the address of its
 * pane. Only workspace tabs whose root is a single pane qualify, not split or stacked ones. Two
 * bindings must agree in kind, and then in their runtime key or in the fields listed for that
 * kind.
 */
import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import type { PaneAddress } from './state.ts'

type Fields = Record<string, unknown>

/** What tells two panes of a kind apart, where it isn't the key of their runtime. */
const compared: Partial<Record<PaneBinding['kind'], readonly string[]>> = {
  script: ['scriptId'],
  gitCommit: ['projectId', 'cwd'],
  gitCommitDiff: ['projectId', 'cwd', 'commitSha'],
  gitCommitGraph: ['projectId', 'cwd'],
  gitRefDiff: ['projectId', 'baseRef', 'headRef'],
  libraryContent: ['projectId'],
}
const byRuntimeKey: readonly PaneBinding['kind'][] = [
  'shell',
  'customScript',
  'gitFileHistory',
  'gitBlame',
  'gitWorktree',
  'automation',
  'pullRequest',
]

function shows(binding: PaneBinding, wanted: PaneBinding): boolean {
  const isReview = binding.kind === 'pullRequestDiff' && wanted.kind === 'pullRequest'
  // A pane with the diff of a pull request also serves a request for the pull request itself, but
  // not the other way round. Changing the kind makes the two comparable.
  const shown: PaneBinding = isReview ? { ...binding, kind: 'pullRequest' } : binding
  if (shown.kind !== wanted.kind) return false
  if (byRuntimeKey.includes(wanted.kind))
    return getBindingRuntimeKey(shown, '') === getBindingRuntimeKey(wanted, '')
  // Kinds in neither list, such as `ai` or `task`, have no fields here, so they never match.
  const fields = compared[wanted.kind]
  return !!fields?.every(
    field => (shown as unknown as Fields)[field] === (wanted as unknown as Fields)[field],
  )
}

/** A tab that is there for nothing but this; the active one first. */
export function findReusablePane(
  tabs: readonly WorkspaceTab[],
  activeTab: WorkspaceTab | null,
  binding: PaneBinding,
): PaneAddress | null {
  // The active tab comes up again within `tabs`, which changes nothing, as it has already failed
  // to match by then.
  for (const { id, kind, root } of activeTab ? [activeTab, ...tabs] : tabs)
    if (kind === 'workspace' && root?.kind === 'terminal' && root.binding && shows(root.binding, binding))
      return { tabId: id, paneId: root.id }
  return null
}
