import type { AiSubagentPaneState, LayoutLeaf } from '@shared/workspace/layout-types.ts'
import {
  createGitBlameBinding,
  createGitCommitGraphBinding,
} from '@shared/workspace/pane-binding-factories.ts'
import type {
  BindingOf,
  GitBlameBinding,
  GitCommitGraphBinding,
  PaneBindingKind,
  TaskBinding,
} from '@shared/workspace/pane-binding-types.ts'
import { bindLeaf, listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { normalizeAiSubagentPane } from '@/model/workspace/panes/ai-subagent-pane.ts'
import { renameBranchIn } from '@/model/git/git-pane-bindings.ts'
import { allTabs, findPaneNode } from '@/model/workspace/tabs/tab-lookup.ts'
import { replaceLeaf } from '../base/layout-changes.ts'
import type { WorkspaceContext } from '../base/workspace-context.ts'

export interface PullRequestOpenOptions {
  tab?: string
  path?: string
  line?: number | null
}
type View<Field extends keyof LayoutLeaf> = NonNullable<LayoutLeaf[Field]>

/** How panes show their content, for example the width of a side panel. Saved with the tab, but not undone. */
export interface PaneViewState {
  /** Changes a pane, even if it is shown above others. Returns false if it doesn't exist. */
  updateLeaf: (paneId: string, edit: (leaf: LayoutLeaf) => LayoutLeaf) => boolean
  getTerminalViewMode: (paneId: string) => View<'terminalViewMode'> | null
  setTerminalViewMode: (paneId: string, mode: View<'terminalViewMode'>) => boolean
  setPullRequestReviewDrafts: (paneId: string, drafts: View<'pullRequestReviewDrafts'>) => void
  setPullRequestViewedFiles: (paneId: string, viewed: View<'pullRequestViewedFiles'> | null) => void
  setPullRequestPaneTab: (paneId: string, tab: string) => void
  setPullRequestDiffLayout: (paneId: string, layout: View<'pullRequestDiffLayout'> | null) => void
  setPullRequestChat: (paneId: string, chat: View<'pullRequestChat'> | null) => void
  applyPullRequestOpenOptions: (paneId: string, options: PullRequestOpenOptions) => void
  /** Changes the panel of an agent's subagents. Fields that are left out keep their value; null resets all. */
  setAiSubagentPane: (paneId: string, change: Partial<AiSubagentPaneState> | null) => void
  setGitCommitSplit: (paneId: string, split: View<'gitCommitSplit'> | null) => void
  setTaskBoardSubTasks: (paneId: string, shown: boolean) => void
  updateTaskPane: (paneId: string, binding: TaskBinding) => void
  updateBrowserPage: (paneId: string, page: { url: string; title?: string | null }) => void
  updateArtifactLabel: (paneId: string, label: string) => void
  /**
   * Call after a branch was renamed. All panes that show it get the new name. This is no undo step, as undo wouldn't rename the
   * branch.
   */
  followBranchRename: (projectId: string, before: string, after: string) => void
  /** Changes the view of a graph of commits. Unlike other view state, that of graph and blame panes can be undone. */
  updateGitCommitGraphPane: (
    paneId: string,
    change: Partial<Pick<GitCommitGraphBinding, 'branchMode' | 'branchRefs'>>,
  ) => void
  updateGitBlamePane: (
    paneId: string,
    change: Partial<Pick<GitBlameBinding, 'path' | 'rev' | 'label'>>,
  ) => void
}

export function createPaneViewState({
  state,
  changeLayout,
  commitHistoryMutation,
}: WorkspaceContext): PaneViewState {
  let reveals = 0

  function updateLeaf(paneId: string, edit: (leaf: LayoutLeaf) => LayoutLeaf): boolean {
    const found = findPaneNode(state, paneId)
    if (!found) return false
    changeLayout(found.tab, replaceLeaf(found.tab.root!, paneId, edit))
    return true
  }
  const keep = (paneId: string, view: Partial<LayoutLeaf>) => {
    updateLeaf(paneId, leaf => ({ ...leaf, ...view }))
  }
  /** Changes what the pane shows, unless it shows something of another kind by now. */
  function rebind<K extends PaneBindingKind>(
    paneId: string,
    kind: K,
    edit: (binding: BindingOf<K>) => BindingOf<K>,
  ): void {
    updateLeaf(paneId, leaf => {
      if (leaf.binding?.kind !== kind) return leaf
      const next = edit(leaf.binding as BindingOf<K>)
      return next === leaf.binding ? leaf : bindLeaf(leaf, next)
    })
  }

  return {
    updateLeaf,
    getTerminalViewMode: paneId => findPaneNode(state, paneId)?.leaf.terminalViewMode ?? null,
    setTerminalViewMode: (paneId, mode) =>
      updateLeaf(paneId, leaf =>
        leaf.terminalViewMode === mode ? leaf : { ...leaf, terminalViewMode: mode },
      ),
    setPullRequestReviewDrafts: (paneId, drafts) =>
      keep(paneId, { pullRequestReviewDrafts: drafts.map(draft => ({ ...draft })) }),
    setPullRequestViewedFiles: (paneId, viewed) =>
      keep(paneId, { pullRequestViewedFiles: viewed && { ...viewed, paths: [...viewed.paths] } }),
    setPullRequestPaneTab: (paneId, tab) => keep(paneId, { pullRequestTab: tab }),
    setPullRequestDiffLayout: (paneId, layout) =>
      keep(paneId, { pullRequestDiffLayout: layout && { ...layout } }),
    setPullRequestChat: (paneId, chat) =>
      keep(paneId, { pullRequestChat: chat && { ...chat }, pullRequestSemanticChat: null }),
    applyPullRequestOpenOptions(paneId, { tab, path, line = null }) {
      const shown = path ? 'changes' : tab
      if (shown) keep(paneId, { pullRequestTab: shown })
      if (path) state.pullRequestRevealRequest = { paneId, path, line, token: ++reveals }
    },
    setAiSubagentPane: (paneId, change) =>
      void updateLeaf(paneId, leaf => ({
        ...leaf,
        aiSubagentPane:
          change && normalizeAiSubagentPane({ ...normalizeAiSubagentPane(leaf.aiSubagentPane), ...change }),
      })),
    setGitCommitSplit: (paneId, split) => keep(paneId, { gitCommitSplit: split && { ...split } }),
    setTaskBoardSubTasks: (paneId, shown) =>
      void updateLeaf(paneId, leaf =>
        leaf.binding?.kind === 'taskBoard' ? { ...leaf, taskBoardSubTasks: shown } : leaf,
      ),
    updateTaskPane: (paneId, binding) => rebind(paneId, 'task', () => binding),
    updateBrowserPage: (paneId, { url, title }) =>
      rebind(paneId, 'browser', binding => {
        if (binding.url === url && (binding.label ?? '') === (title ?? '')) return binding
        const { label: _, ...page } = binding
        return { ...page, url, ...(title && { label: title }) }
      }),
    updateArtifactLabel: (paneId, label) =>
      rebind(paneId, 'artifact', binding =>
        !label || binding.label === label ? binding : { ...binding, label },
      ),
    followBranchRename(projectId, before, after) {
      for (const { binding, id } of allTabs(state).flatMap(({ root }) => listLayoutPanes(root))) {
        if (!binding || !('projectId' in binding) || binding.projectId !== projectId) continue
        const renamed = renameBranchIn(binding, before, after)
        if (renamed !== binding) updateLeaf(id, leaf => bindLeaf(leaf, renamed))
      }
    },
    updateGitCommitGraphPane: (paneId, change) =>
      void commitHistoryMutation(() =>
        rebind(paneId, 'gitCommitGraph', binding => {
          const { projectId, cwd, label, branchMode, branchRefs } = { ...binding, ...change }
          return createGitCommitGraphBinding(projectId, cwd, label, branchMode, branchRefs)
        }),
      ),
    updateGitBlamePane: (paneId, change) =>
      void commitHistoryMutation(() =>
        rebind(paneId, 'gitBlame', binding => {
          const { projectId, cwd, label, path, rev } = { ...binding, ...change }
          return createGitBlameBinding(projectId, cwd, label, path, rev)
        }),
      ),
  }
}
