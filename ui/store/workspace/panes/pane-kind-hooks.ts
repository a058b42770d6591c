import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import type { BindingOf, PaneBinding, PaneBindingKind } from '@shared/workspace/pane-binding-types.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { ensureTaskDraft } from '@/model/tasks/task-drafts.ts'
import { findPaneShowing, showsPullRequest } from '@/model/workspace/panes/pane-lookups.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import type { PaneViewState } from './pane-view-state.ts'
import type { RepositoryReads } from '../../git/repository-reads.ts'
import type { TaskLoaders } from '../../tasks/task-loaders.ts'
import type { TerminalSessionsSlice } from '../../terminals/terminal-sessions-slice.ts'
import type { AppState } from '@/model/app/app-state.ts'
import type { OpenPaneRequest, OpenPaneVia } from './open-pane-request.ts'

export interface PaneOpening<K extends PaneBindingKind> {
  address: PaneAddress
  binding: BindingOf<K>
  request: OpenPaneRequest
  via: OpenPaneVia
}
type PaneHook<K extends PaneBindingKind> = (opening: PaneOpening<K>) => unknown

/** Hooks by which a kind of pane changes how it is opened. */
export interface PaneKindHooks<K extends PaneBindingKind> {
  /**
   * Returns the key of what the pane would show, such as a terminal, to find an open pane for requests with `anyOpenPane`. If
   * there is no key, `findOpenPane` finds the pane.
   */
  reuseRuntimeKey?: (binding: BindingOf<K>) => string | null
  findOpenPane?: (binding: BindingOf<K>, tabs: readonly WorkspaceTab[]) => PaneAddress | null
  /** For requests with `dedicated`: whether an open pane that shows `shown` can be used for `wanted`. */
  isDedicatedTo?: (shown: PaneBinding, wanted: BindingOf<K>) => boolean
  /** Panes of the same family may be used in place of each other, if the settings allow it. */
  reuseFamily?: 'git' | 'ai'
  onPanePlaced?: PaneHook<K>
  afterOpen?: PaneHook<K>
  /** Called for a new pane, once it can be undone. Not called if the request has `autoRunCommand: 'never'`. */
  afterCreateCommitted?: PaneHook<K>
  /** Called when an open pane is reused. Applies what the request wants to show there. */
  retargetOnDedupeHit?: PaneHook<K>
}
export type PaneKindTable = { [K in PaneBindingKind]?: PaneKindHooks<K> }

export function hooksOf<K extends PaneBindingKind>(
  table: PaneKindTable,
  binding: BindingOf<K>,
): PaneKindHooks<K> {
  return (table[binding.kind as K] as PaneKindHooks<K> | undefined) ?? {}
}

const runtimeKey = (binding: PaneBinding) => getBindingRuntimeKey(binding, '')
const sameRuntime = (shown: PaneBinding, wanted: PaneBinding) => runtimeKey(shown) === runtimeKey(wanted)
const sameIn =
  <K extends PaneBindingKind>(...fields: readonly (keyof BindingOf<K>)[]) =>
  (shown: PaneBinding, wanted: BindingOf<K>): boolean =>
    shown.kind === wanted.kind && fields.every(field => (shown as BindingOf<K>)[field] === wanted[field])

export function createPaneKindHooks(
  store: Pick<PaneViewState, 'applyPullRequestOpenOptions' | 'updateGitCommitGraphPane'> &
    Pick<RepositoryReads, 'prepareGitChanges' | 'prepareGitCommitGraph'> &
    Pick<TaskLoaders, 'prepareProjectTasks'> &
    Pick<TerminalSessionsSlice, 'runScript'> & { state: AppState },
  setError: (error: unknown) => void,
): PaneKindTable {
  const git = { reuseFamily: 'git' } as const
  return {
    script: { reuseRuntimeKey: runtimeKey, isDedicatedTo: sameRuntime },
    shell: { reuseRuntimeKey: runtimeKey, isDedicatedTo: sameRuntime },
    customScript: {
      reuseRuntimeKey: runtimeKey,
      isDedicatedTo: sameRuntime,
      afterCreateCommitted: ({ address }) => store.runScript(address.paneId).catch(setError),
    },
    ai: { reuseFamily: 'ai' },
    gitCommit: {
      ...git,
      isDedicatedTo: sameIn<'gitCommit'>('projectId', 'cwd'),
      onPanePlaced: ({ binding: { projectId, cwd } }) => store.prepareGitChanges(projectId, cwd),
    },
    gitCommitDiff: { ...git, isDedicatedTo: sameIn<'gitCommitDiff'>('projectId', 'cwd', 'commitSha') },
    gitCommitGraph: {
      ...git,
      isDedicatedTo: sameIn<'gitCommitGraph'>('projectId', 'cwd'),
      onPanePlaced: ({ binding: { projectId, branchMode, branchRefs } }) =>
        store.prepareGitCommitGraph(projectId, branchMode, branchRefs),
      retargetOnDedupeHit: ({ address, binding }) => store.updateGitCommitGraphPane(address.paneId, binding),
    },
    gitRefDiff: { ...git, isDedicatedTo: sameIn<'gitRefDiff'>('projectId', 'baseRef', 'headRef') },
    gitFileHistory: { ...git, isDedicatedTo: sameRuntime },
    gitBlame: { ...git, isDedicatedTo: sameRuntime },
    gitWorktree: { reuseRuntimeKey: runtimeKey },
    automation: { isDedicatedTo: sameRuntime },
    libraryContent: { isDedicatedTo: sameRuntime },
    pullRequest: {
      isDedicatedTo: showsPullRequest,
      afterOpen: ({ address, request }) =>
        store.applyPullRequestOpenOptions(address.paneId, request.pullRequestOptions ?? {}),
    },
    task: {
      reuseRuntimeKey: runtimeKey,
      afterOpen: ({ binding: { draftId }, request }) =>
        draftId && ensureTaskDraft(store.state.tasks, draftId, request.taskSeed),
    },
    taskBoard: {
      reuseRuntimeKey: runtimeKey,
      onPanePlaced: ({ binding: { projectId } }) => store.prepareProjectTasks(projectId),
    },
    artifact: {
      findOpenPane: ({ artifactId }, tabs) =>
        findPaneShowing(tabs, shown => shown.kind === 'artifact' && shown.artifactId === artifactId),
    },
  }
}
