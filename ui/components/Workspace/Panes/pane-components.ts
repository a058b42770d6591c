import type { PaneBinding, PaneBindingKind } from '@shared/workspace/pane-binding-types.ts'
import { type Component, defineAsyncComponent } from 'vue'
import EmptyPane from './EmptyPane.vue'
import LoadingPane from './LoadingPane.vue'

type Loader = () => Promise<{ default: Component }>
const loadPullRequestPane: Loader = () => import('@/components/PullRequest/Pane/PullRequestPane.vue')
const loadScriptPane: Loader = () => import('./ScriptPane.vue')

/**
 * The component for each kind of pane. It is loaded when such a pane is first shown. If a pane changes to a kind with the same
 * component, its instance is kept.
 */
const paneComponents: { readonly [K in PaneBindingKind]: Loader } = {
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

/** Functions that load the code of each kind of pane in advance. Panes that are open already keep their component. */
export const fetchPaneCode = [...new Set(Object.values(paneComponents))].map(load => async () => {
  const { default: component } = await load()
  if (!loaded.has(load)) loaded.set(load, component)
  // Also load the editor for terminal commands. Otherwise the first shell would have to wait for it.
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
