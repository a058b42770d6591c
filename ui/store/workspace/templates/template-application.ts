/*
 * Puts the panes of a workspace template into tabs: into a new one, over the content of an
 * existing one, or, for a single placeholder, into one pane. The backend prepares the layout
 * first, and the state changes afterwards within a history mutation. Where an existing tab is
 * changed, it is looked up again by its id after the request, because it may have been closed
 * meanwhile. When a whole template is placed, `show` runs last, since it reads the panes from the
 * tab that was just filled.
 */
import { bindLeaf, findLeaf, listLayoutPanes, listVisibleLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { findTab, findWorkspaceTab } from '@/model/workspace/tabs/tab-lookup.ts'
import { findWorkspaceTemplate, hasExtensionPane } from '@/model/workspace/templates.ts'
import { invokeBackend, isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { mayClosePanes } from '../../app/words-at-risk.ts'
import { replaceLeaf } from '../base/layout-changes.ts'
import { noteLeftRunning, showUndoToastFor } from '../base/layout-undo-toast.ts'
import type { TabOperations } from '../tabs/tab-operations.ts'
import { stampWorkspaceTemplate, withStateError } from './template-calls.ts'
import type { TemplateRecords } from './template-records.ts'
import type { WorkspaceContext } from '../base/workspace-context.ts'

export interface TemplateApplication {
  applyTemplateToTab: (templateId: string, tabId: string, projectId: string) => Promise<void>
  /** Opens a template in a new tab. Resolves to the tab's id, or to null if the template has no panes or can't be used. */
  instantiateTemplateAsNewWorkspace: (templateId: string, projectId: string) => Promise<string | null>
  canApplyDefaultTemplateToProject: (projectId: string) => boolean
  applyDefaultTemplateToProject: (projectId: string) => Promise<void>
  /** Fills a placeholder in a template's tab. The placeholder stands for something that the project lacked. */
  resolveUnresolvedPane: (tabId: string, paneId: string, binding: PaneBinding) => Promise<void>
}

export function createTemplateApplication(
  context: WorkspaceContext,
  { newWorkspace }: Pick<TabOperations, 'newWorkspace'>,
  { getDefaultTemplateForProject }: TemplateRecords,
): TemplateApplication {
  const { state } = context

  // An id without a known template passes. `applyTemplateToTab` thus leaves such an id to the
  // backend, while `instantiateTemplateAsNewWorkspace` checks for the template itself. A known
  // template is refused if it has an extension pane and this client is a remote control.
  function isUsable(templateId: string): boolean {
    const template = findWorkspaceTemplate(state, templateId)
    return !template || !isRemoteControlClient() || !hasExtensionPane(template)
  }
  // Call this after `changeLayout`, because it reads the root from the state and not from an
  // argument.
  function show(tabId: string): void {
    const root = findTab(state, tabId)?.root ?? null
    // Terminals of the template get a row in the explorer, like those that are opened one by one.
    for (const { binding } of listLayoutPanes(root))
      if (binding?.kind === 'shell') context.rememberShellBinding(binding)
    // Focus goes to the first visible pane. If there is none, the focus stays as it is.
    const [first] = listVisibleLayoutPanes(root)
    if (first) context.focusPane(tabId, first.id)
  }
  async function instantiateTemplateAsNewWorkspace(
    templateId: string,
    projectId: string,
  ): Promise<string | null> {
    const template = findWorkspaceTemplate(state, templateId)
    if (!template || !listLayoutPanes(template.root).length || !isUsable(templateId)) return null
    // The panes are created before the tab, so that a failure leaves no empty tab.
    const made = await stampWorkspaceTemplate(state, templateId, projectId, { kind: 'workspace', name: '' })
    // Null means that the backend gave no layout. A failed request is thrown instead and reaches
    // the caller.
    if (!made) return null
    let tabId = ''
    // Creating the tab and filling it share one mutation. `tabId` is set inside the callback, so
    // the return below relies on the callback having run by then.
    context.commitHistoryMutation(() => {
      tabId = newWorkspace().tabId
      context.changeLayout(findTab(state, tabId)!, made.root)
      show(tabId)
    })
    return tabId
  }
  // Gives the id of the project's default template if the project exists and the template has at
  // least one pane.
  function usableDefault(projectId: string): string | null {
    const template = context.getProjectById(projectId) && getDefaultTemplateForProject(projectId)
    return template && listLayoutPanes(template.root).length ? template.id : null
  }

  return {
    async applyTemplateToTab(templateId, tabId, projectId) {
      const asked = findWorkspaceTab(state, tabId)
      // The question about closing panes comes last, so that nobody is asked about panes when the
      // template can't be used anyway.
      if (!asked || !isUsable(templateId) || !(await mayClosePanes(listLayoutPanes(asked.root)))) return
      const made = await stampWorkspaceTemplate(state, templateId, projectId, asked)
      // The user may have closed the tab during the request, so the tab found before it is not
      // used for the change.
      const tab = findWorkspaceTab(state, tabId)
      if (!made || !tab) return
      // The snapshot has to be taken before the layout changes. Calling the returned function
      // afterwards tells which bindings are gone.
      const removed = context.snapshotPaneBindings()
      const former = tab.root
      const panes = listLayoutPanes(former)
      // The titles are read while the panes are still in the tab. The toast needs them after the
      // panes were replaced.
      const names = new Map(panes.map(({ id }) => [id, `“${context.getPaneTitle(id)}”`]))
      const step = context.commitHistoryMutation(() => {
        context.exitFullscreenBeforeTabMutation(tabId)
        // A dashboard takes the name that came with the template. Tabs of another kind keep
        // theirs.
        if (tab.kind === 'dashboard' && made.workspaceName) tab.name = made.workspaceName
        context.changeLayout(tab, made.root)
        show(tabId)
      })
      const gone = removed()
      // A tab that was empty has nothing to put back, so there is no toast and the bindings go
      // straight to the detach queue.
      if (!former) return context.queuePaneDetach(gone)
      noteLeftRunning(context, gone, names)
      showUndoToastFor(context, {
        title: panes.length > 1 ? 'Panes replaced' : 'Pane replaced',
        description: [...names.values()],
        step,
        gone,
        // The former panes return in a new tab. The template's panes stay where they are, along
        // with what was done in them since.
        putBack: () =>
          context.commitHistoryMutation(() => {
            const { tabId: own } = newWorkspace()
            context.changeLayout(findTab(state, own)!, former)
            show(own)
          }),
      })
    },
    instantiateTemplateAsNewWorkspace,
    canApplyDefaultTemplateToProject: projectId => usableDefault(projectId) !== null,
    async applyDefaultTemplateToProject(projectId) {
      const templateId = usableDefault(projectId)
      // `stampWorkspaceTemplate` has already shown the error.
      if (templateId) await instantiateTemplateAsNewWorkspace(templateId, projectId).catch(() => null)
    },
    async resolveUnresolvedPane(tabId, paneId, binding) {
      const root = findTab(state, tabId)?.root
      if (!root) return
      // The backend gets the whole layout as it is now, but just the binding of the one pane is
      // taken from its answer.
      const next = await withStateError(state, () =>
        invokeBackend('replace_dashboard_pane_binding', { root, paneId, binding }),
      )
      const bound = findLeaf(next, paneId)?.binding
      const tab = findTab(state, tabId)
      // Without a binding for the pane in the answer, or if the tab was closed or emptied
      // meanwhile, the layout stays as it is.
      if (!bound || !tab?.root) return
      // Only this pane is replaced, because others may have changed during the request.
      const layout = replaceLeaf(tab.root, paneId, leaf => bindLeaf(leaf, bound))
      context.commitHistoryMutation(() => context.changeLayout(tab, layout))
    },
  }
}
