/*
 * Opens terminals in the folder where a tab works, and runs the two forms for custom commands and
 * shell names. Each form lives in shared state: opening it fills a draft and a target, confirming
 * reads them, and cancelling clears them. Confirming a command either rewrites an existing pane in
 * place or hands the new binding to the pane openers. Confirming a name stores it by shell
 * location and then relabels the tabs.
 */
import type { Project, WorkspaceTab } from '@shared/contract/workspace.ts'
import { findLeaf } from '@shared/workspace/layout-tree.ts'
import type { CustomScriptBinding, ShellBinding } from '@shared/workspace/pane-binding-types.ts'
import {
  createCustomScriptBinding,
  createProjectShellBinding,
  createShellBindingInstance,
} from '@shared/workspace/pane-binding-factories.ts'
import { getShellLocationKey } from '@shared/workspace/runtime-keys.ts'
import { findPaneFolder, findTabFolder } from '@shared/workspace/tab-answers.ts'
import { findPane, getTab } from '@/model/workspace/tab-lookup.ts'
import { getPreferredPaneId } from '@/model/workspace/tabs.ts'
import { replaceLeaf, replaceLeafContent, withShellLabels } from './layout-changes.ts'
import type { PaneTarget } from './open-pane.ts'
import type { PaneOpeners } from './pane-openers.ts'
import type { PaneOperations } from './pane-operations.ts'
import type { WorkspaceContext } from './workspace-context.ts'

/** Where the person works in a tab. */
export interface WorkspaceOpenContext {
  cwd: string
  project: Project | null
  label: string
}

export interface PaneDialogs {
  resolveWorkspaceOpenContext: (tab: WorkspaceTab | null) => WorkspaceOpenContext
  newTerminalInActiveTab: () => Promise<void>
  createCustomScriptInActiveTab: () => void
  /** Nothing changes before the form is saved. */
  createCustomScriptForPaneTarget: (target: PaneTarget, cwd: string) => void
  editCustomScript: (paneId: string) => void
  confirmCustomScript: () => Promise<void>
  cancelCustomScript: () => void
  promptRenameShell: (shell: ShellBinding) => void
  confirmRenameShell: () => void
  cancelRenameShell: () => void
}

/** New terminals, and the dialogs in which a pane's command and a shell's name are written. */
export function createPaneDialogs(
  context: WorkspaceContext,
  { addBindingToPaneTarget, openPane }: PaneOpeners,
  { resolveBindingLabel }: PaneOperations,
): PaneDialogs {
  const { state, commitHistoryMutation } = context

  /** The first is where a tab without panes works: the project of its space. */
  function listProjectsFor(tab: WorkspaceTab | null): Project[] {
    // With projects A, B and C and a space of B, the list is B, A, C. The filter keeps B from
    // appearing twice.
    const own = context.getProjectById(tab?.spaceProjectId)
    return own ? [own, ...state.data.projects.filter(({ id }) => id !== own.id)] : state.data.projects
  }
  function resolveWorkspaceOpenContext(tab: WorkspaceTab | null): WorkspaceOpenContext {
    const projects = listProjectsFor(tab)
    const cwd = findTabFolder(tab?.root ?? null, projects)
    // The project that owns the folder wins over the space's project. It is null only if no
    // project is found for the folder and the list is empty.
    const project = context.getProjectForCwd(cwd) ?? projects[0] ?? null
    return { cwd, project, label: `AI · ${project?.name ?? 'Agent'}` }
  }
  function createFreshShell(tab: WorkspaceTab | null): ShellBinding | null {
    const { project, cwd } = resolveWorkspaceOpenContext(tab)
    // `cwd` comes after the spread, so the tab's folder replaces the one from the project's
    // binding. Without a project there is no shell.
    return project && createShellBindingInstance({ ...createProjectShellBinding(project), cwd })
  }

  function createCustomScriptForPaneTarget(target: PaneTarget, cwd: string): void {
    state.customScriptDraft = { name: '', command: '', cwd }
    // The copy keeps `replace`, so that the choice still holds when the form is confirmed.
    state.customScriptTarget = { ...target, mode: 'create' }
    state.customScriptModalOpen = true
  }
  function cancelCustomScript(): void {
    state.customScriptModalOpen = false
    state.customScriptTarget = null
    state.customScriptDraft = { name: '', command: '', cwd: '' }
  }
  // Doesn't go through `openPane`, so the automatic start of new commands there doesn't apply to
  // an edited one.
  function changeCustomScript(paneId: string, binding: CustomScriptBinding): void {
    const found = findPane(state, paneId)
    if (!found) return
    // Must be noted before the layout changes, or the runtime of the old command wouldn't show up
    // as removed.
    const removed = context.watchPaneRuntimes()
    commitHistoryMutation(() =>
      context.changeLayout(
        found.tab,
        replaceLeaf(found.tab.root!, paneId, leaf => replaceLeafContent(leaf, binding)),
      ),
    )
    context.queuePaneDetach(removed())
  }

  function cancelRenameShell(): void {
    state.renameShellOpen = false
    state.renameShellName = ''
    state.renameShellId = null
  }

  return {
    resolveWorkspaceOpenContext,
    cancelCustomScript,
    cancelRenameShell,
    async newTerminalInActiveTab() {
      const binding = createFreshShell(context.activeTab.value)
      if (binding) await openPane({ binding, placement: { mode: 'activeTab' } })
    },
    createCustomScriptInActiveTab() {
      const tab = context.activeTab.value
      if (!tab) return
      // In a tab without a preferred pane this is undefined, and the target is then the tab alone.
      const paneId = getPreferredPaneId(state, tab) ?? undefined
      const cwd = findPaneFolder((paneId && context.getPaneBinding(paneId)) || null, listProjectsFor(tab))
      createCustomScriptForPaneTarget({ tabId: tab.id, paneId }, cwd)
    },
    createCustomScriptForPaneTarget,
    editCustomScript(paneId) {
      const found = findPane(state, paneId)
      if (found?.leaf.binding?.kind !== 'customScript') return
      // A command without a name opens with an empty field, which has to be filled before
      // `confirmCustomScript` accepts it.
      const { name = '', command, cwd } = found.leaf.binding
      state.customScriptDraft = { name, command, cwd }
      state.customScriptTarget = { tabId: found.tab.id, paneId, mode: 'edit' }
      state.customScriptModalOpen = true
    },
    async confirmCustomScript() {
      // `mode` is split off so that the rest can be passed on as a plain pane target.
      const { mode, ...target } = (state.customScriptTarget ?? {}) as Partial<PaneTarget> & { mode?: string }
      const { tabId, paneId } = target
      const draft = state.customScriptDraft
      const [name, command, cwd] = [draft.name, draft.command, draft.cwd].map(text => text.trim())
      // Text of spaces only counts as empty after trimming. The form then stays open with its
      // draft untouched.
      if (!tabId || !name || !command || !cwd) return
      const binding = createCustomScriptBinding({ name, command, cwd })
      // Clears the shared draft and target, so everything needed below has to be read before this.
      cancelCustomScript()
      // If the edited pane has left its tab in the meantime, the command is added as a new binding
      // instead of being lost.
      if (mode === 'edit' && paneId && findLeaf(getTab(state, tabId).root, paneId))
        changeCustomScript(paneId, binding)
      else await addBindingToPaneTarget({ ...target, tabId }, binding)
    },
    promptRenameShell(shell) {
      const binding = resolveBindingLabel(shell) as ShellBinding
      // The key stands for the shell's location and not for a pane, so one name serves every shell
      // with the same key.
      state.renameShellId = getShellLocationKey(binding)
      state.renameShellName = binding.label
      state.renameShellOpen = true
    },
    confirmRenameShell() {
      const key = state.renameShellId
      const name = state.renameShellName.trim()
      if (!key || !name) return
      commitHistoryMutation(() => {
        // The name has to be stored before the loop, because the layouts are relabelled from this
        // same map. Both belong to one history step.
        state.explorer.shellLabels[key] = name
        const labels = state.explorer.shellLabels
        for (const tab of state.tabs) context.changeLayout(tab, withShellLabels(tab.root, labels))
      })
      cancelRenameShell()
    },
  }
}
