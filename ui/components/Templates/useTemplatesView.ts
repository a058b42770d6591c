/*
 * Supplies the lists, selection and actions for managing workspace templates. Lists, selection and
 * captions are derived from the store, so they follow its changes. Menu actions go through `run`,
 * which calls the store or sets `renamingId` or `detailsOf` for the view to react to. The
 * highlighted id lives outside this composable, and both selecting and duplicating write to it.
 */
import { pluralizeCount } from '@shared/count-text.ts'
import type { Project, WorkspaceTemplate } from '@shared/contract/workspace.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { computed, type ComputedRef, ref, type Ref } from 'vue'
import { mergeOrder } from '@/model/app/lists.ts'
import { listProjectsDefaultingToTemplate } from '@/model/workspace/stored-data.ts'
import { isBuiltinWorkspaceTemplate, listAvailableWorkspaceTemplates } from '@/model/workspace/templates.ts'
import { isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { askConfirmation } from '@/store/app/confirmation.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { pendingTemplateHighlight } from '@/store/workspace/templates/template-editing.ts'
import type { TemplateAction } from './template-menu.ts'

export interface TemplatesView {
  own: ComputedRef<WorkspaceTemplate[]>
  builtin: ComputedRef<WorkspaceTemplate[]>
  selected: ComputedRef<WorkspaceTemplate | null>
  select: (templateId: string) => void
  renamingId: Ref<string | null>
  detailsOf: Ref<WorkspaceTemplate | null>
  projects: ComputedRef<Project[]>
  projectsDefaultingTo: (templateId: string) => Project[]
  isGlobalDefault: (template: WorkspaceTemplate) => boolean
  paneCountLabel: (template: WorkspaceTemplate) => string
  caption: (template: WorkspaceTemplate) => string
  /** Renames a template. Returns whether the name field can be closed. */
  rename: (template: WorkspaceTemplate, name: string) => Promise<boolean>
  run: (action: TemplateAction, template: WorkspaceTemplate) => unknown
}

export function useTemplatesView(): TemplatesView {
  const store = useVelmora()
  const { state } = store
  const all = computed(() => listAvailableWorkspaceTemplates(state, isRemoteControlClient()))
  // `toSorted` returns a new array, so the stored order stays untouched.
  const own = computed(() => state.data.templates.toSorted((a, b) => a.name.localeCompare(b.name)))
  const builtin = computed(() => all.value.filter(isBuiltinWorkspaceTemplate))
  // A highlighted id that is no longer listed, as after a deletion, falls back to the first own
  // template, then the first built-in one, then null. Deleting therefore needs no reset of the
  // highlight.
  const selected = computed(() => {
    const listed = [...own.value, ...builtin.value]
    return listed.find(({ id }) => id === pendingTemplateHighlight.value) ?? listed[0] ?? null
  })
  const projects = computed(() => {
    const ids = state.data.projects.map(({ id }) => id)
    // An id without a project yields an empty array, which `flatMap` drops.
    return mergeOrder(state.explorer.projectOrder, ids).flatMap(id => store.getProjectById(id) ?? [])
  })
  const renamingId = ref<string | null>(null)
  const detailsOf = ref<WorkspaceTemplate | null>(null)

  function projectsDefaultingTo(templateId: string): Project[] {
    const found = listProjectsDefaultingToTemplate(state.data, templateId)
    // Filters the ordered list instead of returning `found`, so the result keeps the order of
    // `projects`.
    return projects.value.filter(({ id }) => found.some(project => project.id === id))
  }
  const isGlobalDefault = ({ id }: WorkspaceTemplate) => state.data.defaultTemplateId === id
  function paneCountLabel({ root }: WorkspaceTemplate): string {
    const count = listLayoutPanes(root).length
    return pluralizeCount(count, 'pane')
  }

  async function run(action: TemplateAction, template: WorkspaceTemplate): Promise<void> {
    const { id, name } = template
    switch (action) {
      case 'apply':
        return store.promptApplyTemplate(id)
      case 'edit': {
        const open = isBuiltinWorkspaceTemplate(template)
          ? store.duplicateAndEditTemplate
          : store.editTemplate
        const tabId = await open(id)
        // Without a tab id the action ends here: the return tab stays as it was and the management
        // view isn't closed.
        if (!tabId) return
        state.templateEditReturnTabId = tabId
        return store.closeManageTemplates()
      }
      case 'rename':
        renamingId.value = id
        return
      case 'editDetails':
        detailsOf.value = template
        return
      case 'duplicate': {
        const copy = await store.duplicateTemplate(id)
        // Selects the copy and marks it for renaming in one step. If no copy was made, both ids
        // stay as they were.
        if (copy) pendingTemplateHighlight.value = renamingId.value = copy.id
        return
      }
      case 'toggleDefault':
        // Null removes the default. If the default is 'a', toggling 'a' stores null, while
        // toggling 'b' stores 'b' in its place.
        return store.setDefaultTemplate(isGlobalDefault(template) ? null : id)
      case 'delete': {
        const confirmed = await askConfirmation({
          title: 'Delete template',
          description: `Delete the workspace template "${name}"? You can recreate it later from any workspace.`,
          confirmLabel: 'Delete',
          confirmColor: 'error',
        })
        // Any answer other than `true` keeps the template.
        if (confirmed === true) await store.deleteTemplate(id)
      }
    }
  }

  return {
    own,
    builtin,
    selected,
    select: id => (pendingTemplateHighlight.value = id),
    renamingId,
    detailsOf,
    projects,
    projectsDefaultingTo,
    isGlobalDefault,
    paneCountLabel,
    // The global default takes precedence over project defaults, and the pane count is shown only
    // if neither applies. A template that is the default in Shop and Blog reads "Default in Shop,
    // Blog".
    caption(template) {
      if (isGlobalDefault(template)) return 'Global default'
      const names = projectsDefaultingTo(template.id).map(({ name }) => name)
      return names.length ? `Default in ${names.join(', ')}` : paneCountLabel(template)
    },
    async rename(template, name) {
      // An unchanged name skips the save. If saving throws, the error goes to the caller and
      // `true` isn't returned.
      if (name !== template.name) await store.saveTemplate({ ...template, name })
      return true
    },
    // The store itself shows errors.
    run: (action, template) => run(action, template).catch(() => {}),
  }
}
