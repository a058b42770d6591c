import { randomUUID } from 'node:crypto'
import { DEFAULT_AGENT_ID } from '@shared/agent-ids.ts'
import type { WorkspaceTemplate } from '@shared/contract/workspace.ts'
import { DEFAULT_TEMPLATE_POLICIES } from '@shared/settings/template-policies.ts'
import { bindLeaf, findLeaf, listLayoutPanes, mapLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { LayoutNode } from '@shared/workspace/layout-types.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import type { Backend, Handlers } from '../../service.ts'
import { readSettings } from '../../settings/settings-service.ts'
import { changeAppData, findProject, putPart, readAppData, readPart } from '../app-data.ts'
import { findBindingProject, findLayoutProject } from './binding-project.ts'
import { builtinTemplates } from './builtin-templates.ts'
import {
  findPlaceholder,
  fromTemplateLayout,
  placeInStampedLayout,
  toTemplateLayout,
} from './template-layouts.ts'

type Root = LayoutNode | null

const bindPane = (root: LayoutNode, paneId: string, binding: PaneBinding) =>
  mapLayoutPanes(root, leaf => (leaf.id === paneId ? bindLeaf(leaf, binding) : leaf))

export function createTemplateHandlers(backend: Backend): Handlers {
  const documents = () => backend.database.documents
  const appData = () => readAppData(documents())
  const find = (id: string | null | undefined) =>
    [...builtinTemplates, ...readPart(documents(), 'templates')].find(known => known.id === id) ?? null

  const change = (edit: () => void) => changeAppData(backend.database, edit)
  function stamp(templateId: string, projectId: string): Root {
    const template = find(templateId)
    if (!template) throw new Error('This template no longer exists.')
    const agentId = readSettings(documents()).defaultAiProvider || DEFAULT_AGENT_ID
    const project = findProject(documents(), projectId)
    return template.root && fromTemplateLayout(template.root, project, { data: appData(), agentId })
  }
  function isSurrounded(kind: string): boolean {
    const policies = readSettings(documents()).defaultWorkspaceTemplatePanePolicies
    return { ...DEFAULT_TEMPLATE_POLICIES, ...policies }[kind] === 'apply'
  }
  function findDefault(projectId: string): WorkspaceTemplate | null {
    const own = readPart(documents(), 'projectTemplateDefaults')[projectId]
    if (own?.kind === 'none') return null
    return find(own ? own.templateId : readPart(documents(), 'defaultTemplateId'))
  }

  return {
    list_builtin_workspace_templates: () => [...builtinTemplates],
    upsert_workspace_template({ templateId, name, icon, description, root }) {
      const id = templateId ?? randomUUID()
      const now = new Date().toISOString()
      const changed = change(() => {
        const templates = readPart(documents(), 'templates')
        const index = templates.findIndex(known => known.id === id)
        const createdAt = templates[index]?.createdAt ?? now
        const saved = { id, name, icon, description, root, createdAt, updatedAt: now }
        putPart(documents(), 'templates', index < 0 ? [...templates, saved] : templates.with(index, saved))
      })
      return { change: changed, template: find(id)! }
    },
    delete_workspace_template: ({ templateId }) =>
      change(() => {
        const { templates, defaultTemplateId, projectTemplateDefaults } = appData()
        const others = Object.entries(projectTemplateDefaults).filter(
          ([, own]) => own.kind === 'none' || own.templateId !== templateId,
        )
        putPart(
          documents(),
          'templates',
          templates.filter(({ id }) => id !== templateId),
        )
        putPart(documents(), 'projectTemplateDefaults', Object.fromEntries(others))
        if (defaultTemplateId === templateId) putPart(documents(), 'defaultTemplateId', null)
      }),
    set_default_workspace_template: ({ templateId }) =>
      change(() => putPart(documents(), 'defaultTemplateId', templateId)),
    set_project_default_workspace_template: ({ projectId, value }) =>
      change(() => {
        const { [projectId]: _, ...others } = readPart(documents(), 'projectTemplateDefaults')
        putPart(documents(), 'projectTemplateDefaults', value ? { ...others, [projectId]: value } : others)
      }),

    build_workspace_template_root: ({ root }) => root && toTemplateLayout(appData().projects, root),
    apply_workspace_template({ templateId, projectId, tabKind }) {
      const root = stamp(templateId, projectId)
      return root && { root, ...(tabKind === 'dashboard' && { workspaceName: find(templateId)!.name }) }
    },
    apply_workspace_template_to_pane({ templateId, projectId, droppedBinding, paneId, tabKind }) {
      const stamped = stamp(templateId, projectId)
      if (!stamped) throw new Error('This template has no panes.')
      const root = placeInStampedLayout(stamped, droppedBinding, findProject(documents(), projectId), paneId)
      return { root, paneId, ...(tabKind === 'dashboard' && { workspaceName: find(templateId)!.name }) }
    },
    get_default_workspace_template_candidate({ tabHasRoot, binding }) {
      if (tabHasRoot || !isSurrounded(binding.kind)) return null
      const project = findBindingProject(appData().projects, binding)
      const template = project && findDefault(project.id)
      return template && listLayoutPanes(template.root).length ? { template, projectId: project!.id } : null
    },
    fill_workspace_template_placeholder({ root, binding }) {
      const project = findBindingProject(appData().projects, binding)
      const place = root && project && findPlaceholder(root, binding, project)
      return place ? { root: bindPane(root, place.id, binding), paneId: place.id } : null
    },
    replace_dashboard_pane_binding: ({ root, paneId, binding }) =>
      root && findLeaf(root, paneId) ? bindPane(root, paneId, binding) : null,

    infer_workspace_template_project_id: ({ root }) =>
      findLayoutProject(appData().projects, root)?.id ?? null,
    get_apply_workspace_template_prompt_defaults({ requestedTemplateId, activeTabId, tabs }) {
      const { projects, defaultTemplateId } = appData()
      const root = tabs.find(({ id }) => id === activeTabId)?.root ?? null
      const choice = find(requestedTemplateId) ?? find(defaultTemplateId)
      return {
        choiceTemplateId: choice?.id ?? null,
        targetTabMode: root ? 'newWorkspace' : 'replaceCurrent',
        targetProjectId: (findLayoutProject(projects, root) ?? projects[0])?.id ?? null,
      }
    },
  }
}
