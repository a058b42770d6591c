import type { PaneBinding, PaneBindingKind } from '@shared/workspace/pane-binding-types.ts'
import { type Component, defineAsyncComponent } from 'vue'
import EmptyPane from './EmptyPane.vue'
import LoadingPane from './LoadingPane.vue'

type Loader = () => Promise<{ default: Component }>
const loadPullRequestPane: Loader = () => import('@/components/PullRequest/Pane/PullRequestPane.vue')
const loadScriptPane: Loader = () => import('./ScriptPane.vue')

/**
 * The component for each kind of pane, loaded when one is first shown. Kinds with the same loader keep their instance when a
 * pane changes from one to the other.
 */
export const paneComponents: { readonly [K in PaneBindingKind]: Loader } = {
  script: loadScriptPane,
  shell: loadScriptPane,
  customScript: loadScriptPane,
  ai: () => import('@/components/AiPane/AiPane.vue'),
  gitCommit: () => import('@/components/Git/Commit/GitCommitPane.vue'),
  gitCommitDiff: () => import('@/components/Git/DiffPanes/GitCommitDiffPane.vue'),
  gitCommitGraph: () => import('@/components/Git/History/GitCommitGraphPane.vue'),
  gitRefDiff: () => import('@/components/Git/DiffPanes/GitRefDiffPane.vue'),
  gitFileHistory: () => import('@/components/Git/History/GitFileHistoryPane.vue'),
  gitWorktree: () => import('@/components/Git/Worktree/GitWorktreePane.vue'),
  gitBlame: () => import('@/components/Git/History/GitBlamePane.vue'),
  browser: () => import('@/components/BrowserPane/BrowserPane.vue'),
  automation: () => import('@/components/Automations/AutomationPane.vue'),
  task: () => import('@/components/Tasks/Pane/TaskPane.vue'),
  extension: () => import('@/components/ExtensionPane/ExtensionPane.vue'),
  unresolvedBinding: () => import('./UnresolvedBindingPane.vue'),
  pullRequest: loadPullRequestPane,
  pullRequestDiff: loadPullRequestPane,
  artifact: () => import('@/components/ArtifactPane/ArtifactPane.vue'),
  libraryContent: () => import('@/components/Library/LibraryContentPane.vue'),
  taskBoard: () => import('@/components/Tasks/Board/TaskBoardPane.vue'),
}

const loaded = new Map<Loader, Component>()

/** Functions that preload the code of each pane kind. Panes that are open already keep their component. */
export const fetchPaneCode = [...new Set(Object.values(paneComponents))].map(load => async () => {
  const { default: component } = await load()
  if (!loaded.has(load)) loaded.set(load, component)
  // The first prompt of a shell would have to wait for its editor.
  if (load === loadScriptPane) await import('@/components/Terminal/Composer/TerminalPromptComposer.vue')
})

export function paneComponent(binding: PaneBinding | null): Component {
  if (!binding) return EmptyPane
  const load = paneComponents[binding.kind]
  const component =
    loaded.get(load) ?? defineAsyncComponent({ loader: load, loadingComponent: LoadingPane, delay: 0 })
  loaded.set(load, component)
  return component
}
