/*
 * Controls the dialog that saves a tab as a template and the one that applies a template. Both
 * keep their fields in the app state: opening fills them, confirming reads them, and cancelling
 * resets them. The dialog for applying opens at once with provisional values, which the answers of
 * the backend then refine. Confirming passes the work on to `TemplateRecords` or
 * `TemplateApplication`.
 */
import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { dashboardIcon } from '@/model/workspace/tabs/dashboard-icons.ts'
import { DEFAULT_DASHBOARD_ICON } from '@/model/workspace/state.ts'
import type { SettingsDialogSlice } from '../../settings/settings-dialog-slice.ts'
import type { TemplateApplication } from './template-application.ts'
import {
  buildTemplateFromTab,
  withStateError,
  getApplyTemplatePromptDefaults,
  inferTemplateProjectId,
} from './template-calls.ts'
import type { TemplateRecords } from './template-records.ts'
import type { WorkspaceContext } from '../base/workspace-context.ts'
import { findWorkspaceTab } from '@/model/workspace/tabs/tab-lookup.ts'

type TargetTabMode = 'newWorkspace' | 'replaceCurrent'

export interface TemplatePrompts {
  /** Opens the dialog that saves a tab as a template. Without an id, it is for the active tab. */
  promptSaveTemplate: (tabId?: string) => void
  confirmSaveTemplate: () => Promise<void>
  cancelSaveTemplate: () => void
  promptApplyTemplate: (
    templateId?: string | null,
    options?: { projectId?: string | null; tabMode?: TargetTabMode },
  ) => void
  confirmApplyTemplate: () => Promise<void>
  cancelApplyTemplate: () => void
  openManageTemplates: () => void
  closeManageTemplates: () => Promise<void>
}

export function createTemplatePrompts(
  context: WorkspaceContext,
  { saveTemplate, getDefaultTemplateForProject }: TemplateRecords,
  { applyTemplateToTab, instantiateTemplateAsNewWorkspace }: TemplateApplication,
  endTemplateEdit: (tab: WorkspaceTab, templateId: string) => void,
  store: Pick<SettingsDialogSlice, 'openSettings' | 'closeSettings'>,
): TemplatePrompts {
  const { state } = context
  // Identifies the current opening of the dialog for applying. Opening and closing both raise it:
  // if the dialog opens as 1 and is closed, the number is 2, and a late answer for 1 is ignored.
  let prompt = 0

  function cancelSaveTemplate(): void {
    Object.assign(state, {
      saveTemplateOpen: false,
      saveTemplateName: '',
      saveTemplateIcon: DEFAULT_DASHBOARD_ICON,
      saveTemplateDescription: '',
      saveTemplateSourceTabId: null,
    })
  }
  function cancelApplyTemplate(): void {
    prompt++
    // The tab mode isn't reset here, because `promptApplyTemplate` sets it at each opening.
    Object.assign(state, {
      applyTemplateOpen: false,
      applyTemplateChoiceId: null,
      applyTemplateTargetProjectId: null,
    })
  }

  return {
    promptSaveTemplate(tabId = state.activeTabId) {
      const tab = findWorkspaceTab(state, tabId)
      // An empty tab has nothing to save, so the dialog stays shut. `saveTemplateEditAsNew` relies
      // on the source tab not being set in this case.
      if (!tab?.root) return
      Object.assign(state, {
        saveTemplateOpen: true,
        saveTemplateName: context.getTabLabel(tab.id) ?? tab.name,
        saveTemplateIcon: dashboardIcon(tab.icon),
        saveTemplateDescription: '',
        saveTemplateSourceTabId: tab.id,
      })
    },
    async confirmSaveTemplate() {
      // The tab is the one for which the dialog was opened, even if another is active by now. If
      // it was closed, the dialog closes too.
      const tab = findWorkspaceTab(state, state.saveTemplateSourceTabId)
      if (!tab) return cancelSaveTemplate()
      try {
        const given = {
          name: state.saveTemplateName,
          fallbackName: context.getTabLabel(tab.id) ?? tab.name,
          icon: state.saveTemplateIcon,
          description: state.saveTemplateDescription,
        }
        const template = await withStateError(state, () => buildTemplateFromTab(tab, given))
        // For an empty tab the template is null, so nothing is saved, but the dialog still closes.
        const saved = template && (await saveTemplate(template))
        // The tab may have been editing one template and be saved as another. The id of the saved
        // one is passed, so that the settings point to the new template.
        if (saved && tab.templateEdit) endTemplateEdit(tab, saved.id)
        cancelSaveTemplate()
      } catch {
        // `withStateError` has already shown the error. The dialog stays open, so that the user can try again.
      }
    },
    cancelSaveTemplate,
    promptApplyTemplate(templateId = null, { projectId = null, tabMode } = {}) {
      const number = ++prompt
      const root = findWorkspaceTab(state, state.activeTabId)?.root
      Object.assign(state, {
        applyTemplateOpen: true,
        applyTemplateChoiceId: null,
        applyTemplateTargetProjectId: projectId ?? context.activeSpace.value,
        applyTemplateTargetTabMode: tabMode ?? 'newWorkspace',
      })
      /** Passes the answer of a request on, unless the dialog was closed or opened again meanwhile. */
      function ask<T>(request: Promise<T>, use: (answer: T) => void): void {
        // Failures go to `context.setError` whatever the number is, since just the answers depend
        // on the dialog.
        request.then(answer => number === prompt && use(answer), context.setError)
      }
      ask(getApplyTemplatePromptDefaults(state, templateId), defaults => {
        // The project's own default is preferred if the caller named a project but no template.
        // Otherwise the choice of the backend counts.
        const own = projectId && !templateId ? getDefaultTemplateForProject(projectId) : null
        state.applyTemplateChoiceId = own?.id ?? defaults.choiceTemplateId
        state.applyTemplateTargetTabMode = tabMode ?? defaults.targetTabMode
        // This fills the project in if none is set yet. One from the caller, the active space or
        // the request below is kept.
        state.applyTemplateTargetProjectId ??= defaults.targetProjectId
      })
      // Both requests run at the same time, and their order doesn't matter. If no project is set,
      // the defaults say "a" and the panes say "b", the result is "b" either way: "b" overwrites
      // "a", or `??=` keeps "b".
      if (root && !projectId)
        ask(inferTemplateProjectId(root), found => {
          if (found) state.applyTemplateTargetProjectId = found
        })
    },
    async confirmApplyTemplate() {
      const {
        applyTemplateChoiceId: templateId,
        applyTemplateTargetProjectId: projectId,
        activeTabId,
      } = state
      // Without an active tab there is nothing to replace, so the template opens in a new tab
      // instead.
      const replaces = state.applyTemplateTargetTabMode === 'replaceCurrent' && activeTabId
      try {
        // The `finally` block also runs after this return, so confirming without a template or a
        // project just closes the dialog.
        if (!templateId || !projectId) return
        if (replaces) await applyTemplateToTab(templateId, activeTabId, projectId)
        else await instantiateTemplateAsNewWorkspace(templateId, projectId)
      } catch {
        // `withStateError` has already shown the error.
      } finally {
        // Unlike the dialog for saving, this one also closes after an error.
        cancelApplyTemplate()
      }
    },
    cancelApplyTemplate,
    openManageTemplates: () => store.openSettings('templates'),
    closeManageTemplates: () => store.closeSettings(),
  }
}
