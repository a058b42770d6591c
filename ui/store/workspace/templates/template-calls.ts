/*
 * Wraps the backend requests for workspace templates and brings their results into the app state.
 * Requests that change stored data answer with a change, which is applied to the state here, while
 * requests that build a layout hand it to the caller, who places it. Most functions let errors
 * through, so that callers can wrap them in `withStateError`. `stampWorkspaceTemplate` already
 * does so itself, and wrapping it again would record the same error twice.
 */
import type {
  AppDataChange,
  ProjectTemplateDefault,
  WorkspaceTab,
  WorkspaceTemplate,
} from '@shared/contract/workspace.ts'
import { trimmedOrAbsent, trimmedOrNull } from '@shared/value-coercers.ts'
import { bindLeaf, mapLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { LayoutNode } from '@shared/workspace/layout-types.ts'
import { markRaw } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { renewExtensionInstances } from '@/model/workspace/layout-copies.ts'
import { DEFAULT_DASHBOARD_ICON } from '@/model/workspace/state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { preferredAgent } from '../../ai/ai-storage.ts'
import { recordError } from '../../app/app-log.ts'
import { createStaleResultGuard } from '../../app/stale-results.ts'
import { applyAppDataChange, changeAppData } from '../base/app-data.ts'
import type { CommandResult } from '@shared/contract/index.ts'

/** Runs a step and shows its error, if there is one. The error is also thrown again for the caller. */
export async function withStateError<T>(state: AppState, step: () => Promise<T>): Promise<T> {
  try {
    // The `await` is needed although the promise is returned: without it, a rejection would leave
    // this function without reaching the `catch`.
    return await step()
  } catch (error) {
    recordError(state, 'templates', error)
    throw error
  }
}

/** Saves a template. If it is new, or a copy is saved with `asNew`, the backend gives it an id. */
export async function saveWorkspaceTemplate(
  state: AppState,
  template: WorkspaceTemplate,
  { asNew = false, preserveId = false } = {},
): Promise<WorkspaceTemplate> {
  // The id decides between updating and creating. A stored template "t" is sent as "t" and is
  // updated, but with `asNew` it is sent as null and becomes a new one. A template that isn't
  // stored is also sent as null, unless `preserveId` is set, which undoing a deletion uses to get
  // the old id back.
  const isStored = state.data.templates.some(({ id }) => id === template.id)
  const { name, icon, description, root } = template
  // The guard is made before the request, so that it covers the whole time of waiting.
  const isCurrent = createStaleResultGuard(state)
  const saved = await invokeBackend('upsert_workspace_template', {
    templateId: preserveId || (isStored && !asNew) ? template.id : null,
    name,
    icon: icon || null,
    description: description || null,
    root,
  })
  // An outdated answer isn't applied to the state, yet the caller still gets the saved template.
  if (isCurrent()) applyAppDataChange(state, saved.change)
  return saved.template
}
export function deleteWorkspaceTemplate(state: AppState, templateId: string): Promise<AppDataChange> {
  return changeAppData(state, invokeBackend('delete_workspace_template', { templateId }))
}
export function setDefaultWorkspaceTemplate(
  state: AppState,
  templateId: string | null,
): Promise<AppDataChange> {
  return changeAppData(state, invokeBackend('set_default_workspace_template', { templateId }))
}
export function setProjectDefaultWorkspaceTemplate(
  state: AppState,
  projectId: string,
  value: ProjectTemplateDefault | null,
): Promise<AppDataChange> {
  return changeAppData(state, invokeBackend('set_project_default_workspace_template', { projectId, value }))
}

/**
 * A failure is recorded here and leaves an empty list. It isn't thrown on, so callers need no
 * `catch` for it.
 */
export async function loadBuiltinWorkspaceTemplates(state: AppState): Promise<void> {
  const isCurrent = createStaleResultGuard(state)
  try {
    const templates = await invokeBackend('list_builtin_workspace_templates')
    // `markRaw` keeps Vue from making the list deeply reactive. Changes inside it would go
    // unnoticed, so replace the list as a whole.
    if (isCurrent()) state.builtinTemplates = markRaw(templates)
  } catch (error) {
    // An outdated failure must neither clear a newer list nor show an error.
    if (!isCurrent()) return
    state.builtinTemplates = []
    recordError(state, 'templates', error)
  }
}

/**
 * Prepares a template's panes for this window. Extension panes become new instances. AI panes that follow the settings get the
 * preferred agent. The pane `keepPaneId` is left as it is.
 */
export function adoptStampedPanes({ settings }: AppState, root: LayoutNode, keepPaneId?: string): LayoutNode {
  return mapLayoutPanes(renewExtensionInstances(root, keepPaneId), leaf => {
    const { binding, id } = leaf
    // Panes with a fixed agent, and panes of other kinds, are returned as they are.
    if (binding?.kind !== 'ai' || !binding.followsDefaultProvider || id === keepPaneId) return leaf
    // Without the flag, the pane keeps its agent from now on, even if the settings change later.
    // For example, provider "default-agent" with the flag becomes "own-agent" without it when
    // "own-agent" is preferred. The preferred agent is spread last, so that its values win.
    const { followsDefaultProvider: _, ...pane } = binding
    return bindLeaf(leaf, { ...pane, ...preferredAgent(settings) })
  })
}
/**
 * The kind and name are those of the tab that will receive the panes, which may not exist yet. The
 * caller has to put the returned layout into a tab.
 */
export async function stampWorkspaceTemplate(
  state: AppState,
  templateId: string,
  projectId: string,
  { kind, name }: Pick<WorkspaceTab, 'kind' | 'name'>,
): Promise<{ root: LayoutNode; workspaceName?: string } | null> {
  const stamped = await withStateError(state, () =>
    invokeBackend('apply_workspace_template', { templateId, projectId, tabKind: kind, tabName: name }),
  )
  // The other fields of the answer, such as `workspaceName`, are passed on unchanged. An answer
  // without a root becomes null, which callers treat as nothing to place.
  return stamped?.root ? { ...stamped, root: adoptStampedPanes(state, stamped.root) } : null
}

/** Creates a template from the panes of a tab. Resolves to null for an empty tab. */
export async function buildTemplateFromTab(
  tab: WorkspaceTab,
  given: { name: string; fallbackName?: string; icon?: string; description?: string },
): Promise<WorkspaceTemplate | null> {
  // For a tab without panes, the backend isn't asked at all.
  const root = tab.root && (await invokeBackend('build_workspace_template_root', { root: tab.root }))
  if (!root) return null
  // The result isn't stored until it goes through `saveWorkspaceTemplate`, which doesn't send the
  // two dates. The name is the given one, or else the fallback, or else the name of the tab.
  return {
    id: '',
    name: trimmedOrAbsent(given.name) ?? given.fallbackName ?? tab.name,
    icon: trimmedOrAbsent(given.icon) ?? DEFAULT_DASHBOARD_ICON,
    description: trimmedOrNull(given.description),
    root,
    createdAt: '',
    updatedAt: '',
  }
}

/**
 * The tabs are sent along, so the suggested values can depend on what is open in this window.
 */
export function getApplyTemplatePromptDefaults(
  { activeTabId, tabs }: AppState,
  requestedTemplateId: string | null,
): Promise<CommandResult<'get_apply_workspace_template_prompt_defaults'>> {
  return invokeBackend('get_apply_workspace_template_prompt_defaults', {
    requestedTemplateId,
    activeTabId,
    tabs,
  })
}
/** Returns the project to which most panes of the layout belong. */
export function inferTemplateProjectId(root: LayoutNode): Promise<string | null> {
  return invokeBackend('infer_workspace_template_project_id', { root })
}
