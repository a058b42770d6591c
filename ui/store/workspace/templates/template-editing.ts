/*
 * Lets a template be edited in an ordinary tab, which is marked by `templateEdit` with the ids of
 * the template and the project. The changes are written back to the template, saved as a new one
 * through the save dialog, or dropped by closing the tab. Both ways of saving end in
 * `endTemplateEdit`, which removes the mark. If the editing had started in the settings, these
 * open again at the end, with the template's id in `pendingTemplateHighlight`.
 */
import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { ref } from 'vue'
import { dashboardIcon } from '@/model/workspace/tabs/dashboard-icons.ts'
import { findTab } from '@/model/workspace/tabs/tab-lookup.ts'
import { findWorkspaceTemplate, isBuiltinWorkspaceTemplate } from '@/model/workspace/templates.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import type { SettingsDialogSlice } from '../../settings/settings-dialog-slice.ts'
import type { TabOperations } from '../tabs/tab-operations.ts'
import type { TemplateApplication } from './template-application.ts'
import { buildTemplateFromTab, withStateError } from './template-calls.ts'
import type { TemplatePrompts } from './template-prompts.ts'
import type { TemplateRecords } from './template-records.ts'
import type { WorkspaceContext } from '../base/workspace-context.ts'

/**
 * This is shared by the whole module and isn't part of the app state. `returnToSettings` sets it
 * before the settings open, so that it is ready when they show.
 */
export const pendingTemplateHighlight = ref<string | null>(null)

export interface TemplateEditing {
  /**
   * Opens a template in a new tab, where it can be edited. Resolves to the tab's id, or to null if the template can't be edited.
   */
  editTemplate: (templateId: string, projectId?: string) => Promise<string | null>
  /**
   * The project is optional, as for `editTemplate`, and is inferred from the active tab if it is
   * left out.
   */
  duplicateAndEditTemplate: (templateId: string, projectId?: string) => Promise<string | null>
  /**
   * Resolves to true if the template itself was saved. False also covers the case in which the
   * save dialog was opened instead.
   */
  updateTemplateFromTab: (tabId: string) => Promise<boolean>
  saveTemplateEditAsNew: (tabId: string) => void
  discardTemplateEdit: (tabId: string) => Promise<void>
  /** Returns the project for which a template is edited: that of the tab, or else of the tabs that were used before it. */
  inferTemplateTargetProject: (tabId?: string) => string | null
}

/** Returns a function that is called after a template was saved. The tab then no longer edits the template. */
export function createTemplateEditEnd(
  context: WorkspaceContext,
  store: Pick<SettingsDialogSlice, 'openSettings'>,
): {
  endTemplateEdit: (tab: WorkspaceTab, templateId: string) => void
  returnToSettings: typeof returnToSettings
} {
  const { state } = context
  /** Opens the settings again, if the user had started editing the template there. */
  function returnToSettings(tabId: string, templateId: string): void {
    // Just the one tab that is noted in the state leads back. The note is cleared right after, so
    // that a second call for the same tab does nothing.
    if (state.templateEditReturnTabId !== tabId) return
    state.templateEditReturnTabId = null
    pendingTemplateHighlight.value = templateId
    store.openSettings('templates')
  }
  return {
    returnToSettings,
    endTemplateEdit(tab, templateId) {
      tab.templateEdit = null
      // The label is asked for after the mark was removed, so that it fits a tab that no longer
      // edits a template.
      tab.name = context.getTabLabel(tab.id) ?? tab.name
      returnToSettings(tab.id, templateId)
    },
  }
}

export function createTemplateEditing(
  context: WorkspaceContext,
  { closeTab }: Pick<TabOperations, 'closeTab'>,
  { duplicateTemplate, saveTemplate }: TemplateRecords,
  { instantiateTemplateAsNewWorkspace }: TemplateApplication,
  { promptSaveTemplate }: TemplatePrompts,
  { endTemplateEdit, returnToSettings }: ReturnType<typeof createTemplateEditEnd>,
): TemplateEditing {
  const { state } = context
  const findEdited = (tab: WorkspaceTab | undefined) =>
    findWorkspaceTemplate(state, tab?.templateEdit?.templateId)

  // Without an id, the active tab is taken. A tab without a project gives null, which stops
  // `editTemplate`.
  const inferTemplateTargetProject = (tabId = state.activeTabId) =>
    context.findTabProject(findTab(state, tabId) ?? null)?.id ?? null
  async function editTemplate(templateId: string, given?: string): Promise<string | null> {
    const template = findWorkspaceTemplate(state, templateId)
    const projectId = given ?? inferTemplateTargetProject()
    // Built-in templates can't be edited directly. Use `duplicateAndEditTemplate` for them, which
    // edits a stored copy.
    if (!template || isBuiltinWorkspaceTemplate(template) || !projectId) return null
    const tabId = await instantiateTemplateAsNewWorkspace(templateId, projectId)
    const tab = tabId && findTab(state, tabId)
    if (!tab) return null
    // From here on, the other functions treat the tab as editing. Before this, it is a normal tab
    // with the template's panes.
    tab.templateEdit = { templateId, projectId }
    tab.name = context.getTabLabel(tab.id) ?? tab.name
    return tab.id
  }
  function saveTemplateEditAsNew(tabId: string): void {
    const tab = findTab(state, tabId)
    if (!tab?.templateEdit) return
    // This fills the dialog with the name and icon of the tab, so the template's own values have
    // to be set after it.
    promptSaveTemplate(tabId)
    const template = findEdited(tab)
    // The prompt doesn't open for a tab without panes. Comparing the source tab shows whether it
    // opened for this one, and otherwise the fields are left alone.
    if (!template || state.saveTemplateSourceTabId !== tabId) return
    state.saveTemplateName = `${template.name} copy`
    state.saveTemplateIcon = dashboardIcon(template.icon)
    state.saveTemplateDescription = template.description ?? ''
  }

  return {
    inferTemplateTargetProject,
    editTemplate,
    async duplicateAndEditTemplate(templateId, projectId) {
      try {
        // The copy is stored before a tab is opened for it. It stays among the templates even if
        // `editTemplate` then resolves to null, such as when no project is found.
        const copy = await duplicateTemplate(templateId)
        return copy && (await editTemplate(copy.id, projectId))
      } catch {
        // `withStateError` has already shown the error.
        return null
      }
    },
    async updateTemplateFromTab(tabId) {
      const tab = findTab(state, tabId)
      if (!tab?.templateEdit) return false
      const template = findEdited(tab)
      // If the template was deleted during the editing, or is built in, there is nothing to
      // update. The user can then save the panes as a new template, and the mark stays until that
      // is confirmed.
      if (!template || isBuiltinWorkspaceTemplate(template)) {
        saveTemplateEditAsNew(tabId)
        return false
      }
      try {
        const built = await withStateError(state, () => buildTemplateFromTab(tab, { name: template.name }))
        if (!built) return false
        // Just the layout comes from the tab. The id, name and description stay those of the
        // stored template, so renaming the tab doesn't rename the template.
        await saveTemplate({ ...template, icon: dashboardIcon(template.icon), root: built.root })
      } catch {
        // `withStateError` has already shown the error.
        return false
      }
      // This runs after a successful save. On an error, the tab keeps its mark and the user can
      // try again.
      endTemplateEdit(tab, template.id)
      useToastQueue().add({ title: 'Template updated', icon: 'lucide:check' })
      return true
    },
    saveTemplateEditAsNew,
    async discardTemplateEdit(tabId) {
      // The id is read before closing, because the tab can't be found afterwards.
      const templateId = findTab(state, tabId)?.templateEdit?.templateId
      await closeTab(tabId)
      // If the tab is still there, it wasn't closed, so the editing goes on and the settings stay
      // shut.
      if (templateId && !findTab(state, tabId)) returnToSettings(tabId, templateId)
    },
  }
}
