/*
 * Offers the actions on stored templates: saving, copying, deleting and choosing defaults. Backend
 * requests go through `withStateError`, so an error is shown and still reaches the caller. The
 * functions of `template-calls.ts` update the state, and nothing is cached here. Deleting
 * therefore has to note what its undo needs before the request.
 */
import type { ProjectTemplateDefault, WorkspaceTemplate } from '@shared/contract/workspace.ts'
import { getDefaultTemplateId, listProjectsDefaultingToTemplate } from '@/model/workspace/stored-data.ts'
import { findWorkspaceTemplate } from '@/model/workspace/templates.ts'
import {
  deleteWorkspaceTemplate,
  saveWorkspaceTemplate,
  setDefaultWorkspaceTemplate,
  setProjectDefaultWorkspaceTemplate,
  withStateError,
} from './template-calls.ts'
import type { WorkspaceContext } from '../base/workspace-context.ts'

export interface TemplateRecords {
  saveTemplate: (template: WorkspaceTemplate) => Promise<WorkspaceTemplate>
  deleteTemplate: (templateId: string) => Promise<void>
  duplicateTemplate: (templateId: string) => Promise<WorkspaceTemplate | null>
  /** Sets the template for new tabs of all projects. Null means that there is none. */
  setDefaultTemplate: (templateId: string | null) => Promise<void>
  /** Sets the template for new tabs of one project. With null, the project uses the one for all projects. */
  setProjectDefaultTemplate: (projectId: string, value: ProjectTemplateDefault | null) => Promise<void>
  getDefaultTemplateForProject: (projectId: string) => WorkspaceTemplate | null
}

export function createTemplateRecords({ state, showUndoToast }: WorkspaceContext): TemplateRecords {
  // Looks in the current state at each call, so the result can change after a request.
  const find = (id: string | null) => findWorkspaceTemplate(state, id)
  const save = (template: WorkspaceTemplate, options?: { asNew?: boolean; preserveId?: boolean }) =>
    withStateError(state, () => saveWorkspaceTemplate(state, template, options))
  async function setDefaultTemplate(templateId: string | null): Promise<void> {
    await withStateError(state, () => setDefaultWorkspaceTemplate(state, templateId))
  }
  async function setProjectDefaultTemplate(
    projectId: string,
    value: ProjectTemplateDefault | null,
  ): Promise<void> {
    await withStateError(state, () => setProjectDefaultWorkspaceTemplate(state, projectId, value))
  }

  return {
    saveTemplate: template => save(template),
    async deleteTemplate(templateId) {
      const template = find(templateId)
      // The default and the projects are read before the deletion, because the changed data may no
      // longer refer to the template.
      const wasDefault = state.data.defaultTemplateId === templateId
      const projects = listProjectsDefaultingToTemplate(state.data, templateId)
      await withStateError(state, () => deleteWorkspaceTemplate(state, templateId))
      // The deletion was requested in any case, but without the template's content there is
      // nothing to restore, so no undo is offered.
      if (!template) return
      showUndoToast({
        title: 'Template deleted',
        description: `"${template.name}" was deleted.`,
        icon: 'lucide:trash-2',
        async undo() {
          // The template has to come back first, and under its old id, because the defaults set
          // below refer to that id. Without `preserveId` it would get a new one, as it is no
          // longer among the stored templates.
          await save(template, { preserveId: true })
          if (wasDefault) await setDefaultTemplate(templateId)
          // The projects are restored one after another. If one request fails, the error ends the
          // undo and the remaining ones aren't sent.
          for (const { id } of projects) await setProjectDefaultTemplate(id, { kind: 'template', templateId })
        },
      })
    },
    async duplicateTemplate(templateId) {
      const template = find(templateId)
      if (!template) return null
      const { source: _, ...copy } = template
      // The copy still carries the id of the original. Without `asNew`, saving a copy of "Mine"
      // would rename the stored template to "Mine copy" instead of adding one.
      return save({ ...copy, name: `${template.name} copy` }, { asNew: true })
    },
    setDefaultTemplate,
    setProjectDefaultTemplate,
    getDefaultTemplateForProject: projectId => find(getDefaultTemplateId(state, projectId)),
  }
}
