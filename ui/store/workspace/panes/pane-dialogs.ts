import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { bindLeaf, findLeaf } from '@shared/workspace/layout-tree.ts'
import type { CustomScriptBinding, ShellBinding } from '@shared/workspace/pane-binding-types.ts'
import { createCustomScriptBinding } from '@shared/workspace/pane-binding-factories.ts'
import { getShellLocationKey } from '@shared/workspace/runtime-keys.ts'
import { findPaneFolder } from '@shared/workspace/tab-answers.ts'
import { findEnvOfFolder } from '@/model/workspace/panes/pane-environments.ts'
import { findPaneNode, getTab } from '@/model/workspace/tabs/tab-lookup.ts'
import { getPreferredPaneId, layoutValue, workspaceTabTitle } from '@/model/workspace/tabs/tabs.ts'
import { replaceLeaf, withShellLabels } from '../base/layout-changes.ts'
import { cancelCustomScript, cancelRenameShell } from '../base/layout-dialogs.ts'
import type { OpenPane, PaneTarget } from './open-pane-request.ts'
import type { WorkspaceContext } from '../base/workspace-context.ts'

export interface PaneDialogs {
  createCustomScriptInActiveTab: () => void
  createCustomScriptInPane: (tabId: string, paneId: string) => void
  /** Opens the dialog for a custom script. Its pane is created only when the dialog is saved. */
  createCustomScriptForPaneTarget: (target: PaneTarget, cwd: string) => void
  editCustomScript: (paneId: string) => void
  confirmCustomScript: () => Promise<void>
  cancelCustomScript: () => void
  promptRenameShell: (shell: ShellBinding) => void
  confirmRenameShell: () => void
  cancelRenameShell: () => void
}

export function createPaneDialogs(context: WorkspaceContext, openPane: OpenPane): PaneDialogs {
  const { state, commitHistoryMutation } = context

  function createCustomScriptForPaneTarget(target: PaneTarget, cwd: string): void {
    state.customScriptDraft = { name: '', command: '', cwd }
    state.customScriptTarget = { ...target, mode: 'create' }
    state.customScriptModalOpen = true
  }
  function createInPane(tab: WorkspaceTab, paneId?: string): void {
    const binding = (paneId && context.getPaneBinding(paneId)) || null
    const project = context.getProjectForBinding(binding) ?? context.findTabProject(tab)
    const cwd = findPaneFolder(binding, project ? [project] : [])
    createCustomScriptForPaneTarget({ tabId: tab.id, paneId }, cwd)
  }
  /** Returns the worktree of the entered folder. Without it, the script would move to the worktree that its tab uses. */
  function findEnvId(cwd: string): string | undefined {
    const project = context.getProjectForBinding(createCustomScriptBinding({ cwd }))
    return findEnvOfFolder(project ? context.getProjectEnvs(project.id) : [], cwd)?.id
  }
  function changeCustomScript(
    paneId: string,
    fields: Pick<CustomScriptBinding, 'name' | 'command' | 'cwd'>,
  ): void {
    const found = findPaneNode(state, paneId)
    const shown = found?.leaf.binding
    if (!found || shown?.kind !== 'customScript') return
    // An edited command is run by the shell. The former program and its arguments no longer apply.
    const { args: _, program: __, purpose: ___, ...inShell } = shown
    const kept = fields.command === shown.command ? shown : inShell
    const envId = fields.cwd === shown.cwd ? shown.envId : findEnvId(fields.cwd)
    const removed = context.snapshotPaneBindings()
    commitHistoryMutation(() =>
      context.changeLayout(
        found.tab,
        replaceLeaf(found.tab.root!, paneId, leaf => bindLeaf(leaf, { ...kept, ...fields, envId })),
      ),
    )
    context.queuePaneDetach(removed())
  }

  return {
    cancelCustomScript: () => cancelCustomScript(state),
    cancelRenameShell: () => cancelRenameShell(state),
    createCustomScriptInActiveTab() {
      const tab = context.activeTab.value
      if (tab) createInPane(tab, getPreferredPaneId(state, tab) ?? undefined)
    },
    createCustomScriptInPane: (tabId, paneId) => createInPane(getTab(state, tabId), paneId),
    createCustomScriptForPaneTarget,
    editCustomScript(paneId) {
      const found = findPaneNode(state, paneId)
      if (found?.leaf.binding?.kind !== 'customScript') return
      const { name = '', command, cwd } = found.leaf.binding
      state.customScriptDraft = { name, command, cwd }
      state.customScriptTarget = { tabId: found.tab.id, paneId, mode: 'edit' }
      state.customScriptModalOpen = true
    },
    async confirmCustomScript() {
      const { mode, ...target } = (state.customScriptTarget ?? {}) as Partial<PaneTarget> & { mode?: string }
      const { tabId, paneId } = target
      const draft = state.customScriptDraft
      const [name, command, cwd] = [draft.name, draft.command, draft.cwd].map(text => text.trim())
      if (!tabId || !name || !command || !cwd) return
      const fields = { name, command, cwd }
      cancelCustomScript(state)
      if (mode === 'edit' && paneId && findLeaf(getTab(state, tabId).root, paneId))
        changeCustomScript(paneId, fields)
      else {
        const binding = createCustomScriptBinding({ ...fields, envId: findEnvId(cwd) })
        const placement = { mode: 'paneTarget', target: { ...target, tabId } } as const
        // A new custom script doesn't start until the user runs it.
        await openPane({ binding, placement, effects: { autoRunCommand: 'never' } })
      }
    },
    promptRenameShell(shell) {
      const binding = context.resolveBindingLabel(shell) as ShellBinding
      context.rememberShellBinding(binding)
      state.renameShellId = getShellLocationKey(binding)
      state.renameShellName = binding.label
      state.renameShellOpen = true
    },
    confirmRenameShell() {
      const key = state.renameShellId
      const name = state.renameShellName.trim()
      if (!key || !name) return
      commitHistoryMutation(() => {
        state.explorer.shellLabels[key] = name
        const labels = state.explorer.shellLabels
        // Only open tabs are renamed. Saved dashboards get the new names when they are opened.
        for (const tab of state.tabs) {
          tab.root = layoutValue(withShellLabels(tab.root, labels))
          if (tab.kind === 'workspace') tab.name = workspaceTabTitle(state, tab)
        }
      })
      cancelRenameShell(state)
    },
  }
}
