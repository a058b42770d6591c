import type { Project, WorkspaceTab } from '@shared/contract/workspace.ts'
import {
  createAiBinding,
  createGitCommitBinding,
  createGitCommitGraphBinding,
  createProjectShellBinding,
  createShellBindingInstance,
} from '@shared/workspace/pane-binding-factories.ts'
import type { PaneBinding, ShellBinding } from '@shared/workspace/pane-binding-types.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { findTabFolder } from '@shared/workspace/tab-answers.ts'
import { findRoomBeside } from '@/model/workspace/panes/pane-room.ts'
import { getTab, isTransientTabId } from '@/model/workspace/tabs/tab-lookup.ts'
import { getPreferredPaneId } from '@/model/workspace/tabs/tabs.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import type { SessionMarks } from '../../ai/sessions/session-marks.ts'
import type { OpenedPane, OpenPane, PanePlacement } from './open-pane-request.ts'
import type { WorkspaceContext } from '../base/workspace-context.ts'

/** Folder for new panes of a tab, and its project. */
export interface WorkspaceOpenContext {
  cwd: string
  project: Project | null
  label: string
}
type Opened = Promise<OpenedPane | null>

export interface NewPaneCommands {
  resolveWorkspaceOpenContext: (tab: WorkspaceTab | null) => WorkspaceOpenContext
  /** Describes a new terminal, even if others are already open in the same folder. */
  createFreshProjectShellBinding: (project: Project, cwd: string) => ShellBinding
  newTerminalInActiveTab: () => Opened
  newAiPaneInActiveTab: () => Opened
  /** Begins a thread in the worktree of the given pane. The active tab switches to that worktree. */
  newAiPaneForPane: (tabId: string, paneId: string) => Opened
  newAiWorktreePaneInActiveTab: () => Opened
  newGitCommitPaneInActiveTab: () => Opened
  newGitCommitGraphPaneInActiveTab: () => Opened
  newAiPaneInDedicatedTab: () => Opened
  newAiWorktreePaneInDedicatedTab: () => Opened
  /** Opens a terminal in the given pane if that is empty, otherwise beside it. */
  newTerminalInPane: (tabId: string, paneId: string) => Opened
  newAiPaneInPane: (tabId: string, paneId: string) => Opened
  newGitCommitPaneInPane: (tabId: string, paneId: string) => Opened
  newGitCommitGraphPaneInPane: (tabId: string, paneId: string) => Opened
}

type Needs = Pick<NewPaneCommands, 'createFreshProjectShellBinding'> &
  Pick<SessionMarks, 'getPreferredAiPaneAgent'>

/** Bindings of new panes, by command. Null if the command needs a project and there is none. */
export const newPaneBindings = {
  terminal: ({ project, cwd }, store) => project && store.createFreshProjectShellBinding(project, cwd),
  ai: ({ cwd, label }, store) => createAiBinding(store.getPreferredAiPaneAgent(), cwd, label),
  // The thread starts in the project's folder, and gets a new worktree with its first prompt. If another worktree was given here,
  // the thread would join the work there.
  aiWorktree({ project, cwd, label }, store) {
    const projectRootPath = project?.path ?? cwd
    const place = { target: 'newWorktree', projectRootPath } as const
    return createAiBinding(store.getPreferredAiPaneAgent(), projectRootPath, label, undefined, place)
  },
  gitCommit: ({ project, cwd }) =>
    project && createGitCommitBinding(project.id, cwd, `Git · ${project.name}`),
  gitCommitGraph: ({ project, cwd }) =>
    project && createGitCommitGraphBinding(project.id, cwd, `Git Tree · ${project.name}`),
} satisfies Record<string, (context: WorkspaceOpenContext, store: Needs) => PaneBinding | null>
export type NewPaneKind = keyof typeof newPaneBindings

export function createNewPaneCommands(
  context: Pick<
    WorkspaceContext,
    | 'activeTab'
    | 'findTabProject'
    | 'getPaneEnvLocation'
    | 'getProjectById'
    | 'getProjectEnvs'
    | 'getProjectForBinding'
    | 'getProjectForCwd'
    | 'isWorktreeGone'
    | 'resolveBindingLabel'
    | 'state'
  >,
  openPane: OpenPane,
  store: Needs,
): NewPaneCommands {
  const { state } = context

  function resolveWorkspaceOpenContext(tab: WorkspaceTab | null): WorkspaceOpenContext {
    const root = tab?.root ?? null
    const inUse = tab && listLayoutPanes(root).find(({ id }) => id === getPreferredPaneId(state, tab))
    const home = context.getProjectForBinding(inUse?.binding ?? null)
    // The active pane's project is meant, also if most panes belong to others.
    const isElsewhere = (binding: PaneBinding | null) =>
      context.isWorktreeGone(binding) ||
      (home !== null && context.getProjectForBinding(binding)?.id !== home.id)
    const named = home ?? context.findTabProject(tab)
    const cwd = findTabFolder(root, named ? [named, ...state.data.projects] : [], isElsewhere)
    const project = home ?? context.getProjectForCwd(cwd) ?? named
    // If the active pane works in another worktree than its neighbours, new panes use the same worktree.
    const used = tab && context.getPaneEnvLocation(tab.id, getPreferredPaneId(state, tab) ?? '')
    const roots = project ? context.getProjectEnvs(project.id).map(({ rootPath }) => rootPath) : []
    const isThere = used && roots.includes(cwd) && roots.includes(used.rootPath)
    return { cwd: isThere ? used.rootPath : cwd, project, label: `AI · ${project?.name ?? 'Agent'}` }
  }
  async function open(
    kind: NewPaneKind,
    tab: WorkspaceTab | null,
    placement: PanePlacement,
    where = resolveWorkspaceOpenContext(tab),
  ) {
    const binding = newPaneBindings[kind](where, store)
    if (!binding) return null
    // The new terminal immediately gets a row in the explorer.
    const rememberShell = binding.kind === 'shell' ? ({ binding, when: 'onCreate' } as const) : undefined
    return openPane({ binding, placement, rememberShell })
  }
  /** Decides where a new pane opens: beside or below the focused pane if both remain large enough, otherwise in a new tab. */
  function placeInActiveTab(tab: WorkspaceTab, kind: NewPaneKind): PanePlacement {
    const { collapsed, size } = state.explorerPane
    const { innerWidth, innerHeight } =
      typeof window === 'undefined' ? { innerWidth: Infinity, innerHeight: Infinity } : window
    const width = innerWidth * (collapsed ? 1 : 1 - size / 100)
    const area = { width, height: innerHeight }
    const isThread = kind === 'ai' || kind === 'aiWorktree'
    const zone = findRoomBeside(tab.root, getPreferredPaneId(state, tab), area, { isThread })
    if (zone) return { mode: 'activeTab', fallbackZone: zone }
    useToastQueue().add({
      title: 'No room for another pane here',
      description: 'It opens in a tab of its own.',
    })
    return { mode: 'newTab' }
  }
  const inActiveTab = (kind: NewPaneKind) => async () => {
    const tab = context.activeTab.value
    return tab && open(kind, tab, placeInActiveTab(tab, kind))
  }
  const inDedicatedTab = (kind: NewPaneKind) => () =>
    open(kind, context.activeTab.value, { mode: 'dedicated' })
  const inPane = (kind: NewPaneKind) => async (tabId: string, paneId: string) =>
    isTransientTabId(tabId)
      ? null
      : open(kind, getTab(state, tabId), { mode: 'paneTarget', target: { tabId, paneId } })

  return {
    resolveWorkspaceOpenContext,
    createFreshProjectShellBinding(project, cwd) {
      const shell = context.resolveBindingLabel({ ...createProjectShellBinding(project), cwd })
      return createShellBindingInstance(shell as ShellBinding)
    },
    newTerminalInActiveTab: inActiveTab('terminal'),
    newAiPaneInActiveTab: inActiveTab('ai'),
    async newAiPaneForPane(tabId, paneId) {
      const tab = context.activeTab.value
      const place = context.getPaneEnvLocation(tabId, paneId)
      const project = place && context.getProjectById(place.projectId)
      if (!tab || !project) return inActiveTab('ai')()
      const where = { project, cwd: place.rootPath, label: `AI · ${project.name}` }
      return open('ai', tab, placeInActiveTab(tab, 'ai'), where)
    },
    newAiWorktreePaneInActiveTab: inActiveTab('aiWorktree'),
    newGitCommitPaneInActiveTab: inActiveTab('gitCommit'),
    newGitCommitGraphPaneInActiveTab: inActiveTab('gitCommitGraph'),
    newAiPaneInDedicatedTab: inDedicatedTab('ai'),
    newAiWorktreePaneInDedicatedTab: inDedicatedTab('aiWorktree'),
    newTerminalInPane: inPane('terminal'),
    newAiPaneInPane: inPane('ai'),
    newGitCommitPaneInPane: inPane('gitCommit'),
    newGitCommitGraphPaneInPane: inPane('gitCommitGraph'),
  }
}
