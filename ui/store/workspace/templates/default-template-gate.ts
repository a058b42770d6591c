import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { createLayoutNodeId } from '@shared/ids.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import type { MaybePromise } from '@/model/app/then-or-now.ts'
import { hasAnyTemplateDefault } from '@/model/workspace/stored-data.ts'
import { findTab } from '@/model/workspace/tabs/tab-lookup.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { askConfirmation } from '../../app/confirmation.ts'
import {
  type ApplyTemplateToPane,
  createDefaultTemplateToasts,
  type DefaultTemplateCandidate,
} from './default-template-toasts.ts'
import type { WorkspaceContext } from '../base/workspace-context.ts'
import { adoptStampedPanes } from './template-calls.ts'

/**
 * Opens a pane in a tab, with the project's default template if needed. `place` opens only the pane, and returns its id. The
 * result is the pane's id, too.
 */
export type PlaceWithDefaultTemplate = (
  tab: WorkspaceTab,
  binding: PaneBinding,
  place: () => string,
) => MaybePromise<string>

/**
 * If a pane is opened in an empty tab, the project's default template may be applied first. The pane then becomes a part of it.
 */
export function createDefaultTemplateGate(context: WorkspaceContext): PlaceWithDefaultTemplate {
  const { state } = context

  const applyTemplateToPane: ApplyTemplateToPane = async (
    tab,
    droppedBinding,
    { template, projectId },
    paneId,
  ) => {
    const { root } = tab
    const made = await invokeBackend('apply_workspace_template_to_pane', {
      templateId: template.id,
      projectId,
      droppedBinding,
      paneId,
      tabKind: tab.kind,
      tabName: tab.name,
    })
    if (tab.root !== root) return null
    if (tab.kind === 'dashboard' && made.workspaceName) tab.name = made.workspaceName
    context.changeLayout(tab, adoptStampedPanes(state, made.root, paneId))
    return made.paneId
  }
  const toasts = createDefaultTemplateToasts(context, applyTemplateToPane)

  async function getDefaultTemplateCandidate(binding: PaneBinding): Promise<DefaultTemplateCandidate | null> {
    try {
      return await invokeBackend('get_default_workspace_template_candidate', { tabHasRoot: false, binding })
    } catch (error) {
      context.setError(error)
      return null
    }
  }
  async function isWanted({ template }: DefaultTemplateCandidate): Promise<boolean> {
    const behavior = state.settings.defaultWorkspaceTemplateBehavior
    if (behavior !== 'confirmModal') return behavior === 'auto'
    const answer = await askConfirmation({
      title: 'Apply default template?',
      description: `Apply "${template.name}" before opening this pane?`,
      confirmLabel: 'Apply template',
      cancelLabel: 'Skip',
    })
    return answer === true
  }
  async function placeAfterAsking(
    tab: WorkspaceTab,
    wanted: PaneBinding,
    place: () => string,
  ): Promise<string> {
    const candidate = await getDefaultTemplateCandidate(wanted)
    const beforeName = tab.name
    // While the question was open, another pane may have been opened in the tab.
    if (candidate && (await isWanted(candidate)) && !tab.root) {
      const binding = context.bindInTab(tab, wanted)
      const paneId = await applyTemplateToPane(tab, binding, candidate, createLayoutNodeId('terminal'))
      if (paneId && findTab(state, tab.id)) context.focusPane(tab.id, paneId)
      if (paneId && state.settings.defaultWorkspaceTemplateBehavior === 'auto')
        toasts.showAutoApplied({ tab, paneId, binding, beforeName }, candidate)
      // Another pane was opened in the tab during the request. The template isn't applied, and this pane opens beside the other
      // one.
      return paneId ?? place()
    }
    const paneId = place()
    if (candidate && state.settings.defaultWorkspaceTemplateBehavior === 'confirmToast')
      toasts.showConfirm({ tab, paneId, binding: wanted, beforeName }, candidate)
    return paneId
  }

  return (tab, binding, place) => {
    const isOff = state.settings.defaultWorkspaceTemplateBehavior === 'disabled'
    // If there is no default template, the pane opens synchronously, without a request.
    return tab.root || isOff || !hasAnyTemplateDefault(state.data)
      ? place()
      : placeAfterAsking(tab, binding, place)
  }
}
