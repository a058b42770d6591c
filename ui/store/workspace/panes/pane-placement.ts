import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { findEnv, normalizeActiveEnvMap } from '@shared/project-envs.ts'
import { bindLeaf, createBoundLeaf, findLeaf, listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { DropZone, LayoutLeaf } from '@shared/workspace/layout-types.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { type MaybePromise, thenOrNow } from '@/model/app/then-or-now.ts'
import { getBindingEnvId } from '@/model/workspace/panes/pane-environments.ts'
import { getTab } from '@/model/workspace/tabs/tab-lookup.ts'
import { getPreferredPaneId, layoutValue, workspaceTabTitle } from '@/model/workspace/tabs/tabs.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { createWorkspaceTab } from '../../app/state.ts'
import { createDefaultTemplateGate } from '../templates/default-template-gate.ts'
import { insertBindingBeside, replaceLeaf, replaceLeafContent } from '../base/layout-changes.ts'
import type { WorkspaceContext } from '../base/workspace-context.ts'

export interface PanePlacer {
  /** Opens something in a new tab. The tab is added at the end, and isn't activated. */
  createWorkspaceForBinding: (
    binding: PaneBinding,
  ) => MaybePromise<{ workspace: WorkspaceTab; paneId: string }>
  /** Adds a pane to the tab, beside the anchor pane or else beside the first one. */
  placeBindingOnTab: (
    tab: WorkspaceTab,
    binding: PaneBinding,
    anchorPaneId: string | null,
    zone: DropZone,
  ) => MaybePromise<string | null>
  /** Adds a pane beside the focused one. The project's default template isn't applied. */
  placeBindingRaw: (tab: WorkspaceTab, binding: PaneBinding) => string
  /** Shows something in the given pane if that is empty or `replace` is set. Otherwise adds a pane beside it. */
  assignBindingToPane: (tabId: string, paneId: string, binding: PaneBinding, replace?: boolean) => string
  /** Switches an open git pane to something else of the same repository. */
  reuseGitPane: (tabId: string, paneId: string, binding: PaneBinding) => void
  /** Adds what was dropped on a pane, or on the tab if `paneId` is null. */
  dropBinding: (
    tab: WorkspaceTab,
    paneId: string | null,
    zone: DropZone,
    binding: PaneBinding,
    /**
     * The worktree of the list from which it was dragged. By default, the new pane uses that of the pane on which it was dropped.
     */
    envId?: string,
  ) => MaybePromise<string | null>
}

export function createPanePlacer(context: WorkspaceContext): PanePlacer {
  const { state, changeLayout, focusPane } = context
  const placeWithDefaultTemplate = createDefaultTemplateGate(context)

  function insertBeside(
    tab: WorkspaceTab,
    wanted: PaneBinding,
    anchor: string | null,
    zone: DropZone,
    near = context.tabSeenFrom(tab, anchor),
  ) {
    const placed = insertBindingBeside(tab.root, context.bindInTab(near, wanted), anchor, zone)
    context.exitFullscreenBeforeTabMutation(tab.id)
    changeLayout(tab, placed.root)
    focusPane(tab.id, placed.paneId)
    return placed.paneId
  }

  /**
   * Moves what a pane will show to the pane's worktree, which its header names. If something belongs to a certain worktree
   * already, it stays there.
   */
  function bindInPane(tab: WorkspaceTab, { id }: LayoutLeaf, binding: PaneBinding): PaneBinding {
    const project = context.getProjectForBinding(binding)
    const isMeant = !project || !('cwd' in binding) || binding.cwd !== project.path
    return isMeant ? binding : context.bindInTab(context.tabSeenFrom(tab, id), binding)
  }

  /** A template leaves placeholders for what the project lacked. If a new pane matches one of them, it opens there. */
  function fillTemplatePlaceholder(
    tab: WorkspaceTab,
    paneId: string | null,
    wanted: PaneBinding,
  ): MaybePromise<string | null> {
    const waiting = listLayoutPanes(tab.root).filter(({ binding }) => binding?.kind === 'unresolvedBinding')
    if (!waiting.length) return null
    const binding = context.bindInTab(tab, wanted)
    function fill(place: string): string {
      changeLayout(
        tab,
        replaceLeaf(tab.root!, place, leaf => bindLeaf(leaf, binding)),
      )
      focusPane(tab.id, place)
      return place
    }
    const target = waiting.find(({ id }) => id === paneId)?.binding
    if (target?.kind === 'unresolvedBinding' && target.originalKind === wanted.kind) return fill(paneId!)
    return invokeBackend('fill_workspace_template_placeholder', { root: tab.root, binding }).then(filled =>
      findLeaf(tab.root, filled?.paneId ?? '') ? fill(filled!.paneId) : null,
    )
  }

  return {
    createWorkspaceForBinding(binding) {
      const project = context.getProjectForBinding(binding)
      const envs = project ? context.getProjectEnvs(project.id) : []
      const env = findEnv(envs, getBindingEnvId(binding, envs))
      const activeEnvByProject =
        project && normalizeActiveEnvMap({ [project.id]: env?.id ?? getBindingEnvId(binding) })
      const tab: WorkspaceTab = { ...createWorkspaceTab(), activeEnvByProject }
      context.pinNewTabToActiveSpace(tab, project?.id)
      const leaf = createBoundLeaf(context.resolveBindingLabel(binding))
      const placed = placeWithDefaultTemplate(tab, binding, () => {
        tab.root = layoutValue(leaf)
        return leaf.id
      })
      return thenOrNow(placed, paneId => {
        tab.name = workspaceTabTitle(state, tab)
        state.tabs.push(tab)
        return { workspace: getTab(state, tab.id), paneId }
      })
    },
    placeBindingOnTab: (tab, binding, anchor, zone) =>
      placeWithDefaultTemplate(tab, binding, () => insertBeside(tab, binding, anchor, zone)),
    placeBindingRaw: (tab, binding) => insertBeside(tab, binding, getPreferredPaneId(state, tab), 'right'),
    assignBindingToPane(tabId, paneId, wanted, replace = false) {
      const tab = getTab(state, tabId)
      const leaf = findLeaf(tab.root, paneId)
      if (!leaf || (leaf.binding && !replace)) return insertBeside(tab, wanted, paneId, 'right')
      const isReplaced = leaf.binding !== null
      const near = isReplaced ? tab : context.tabSeenFrom(tab, paneId)
      const binding = context.bindInTab(near, wanted)
      if (!isReplaced) context.exitFullscreenBeforeTabMutation(tabId)
      const next = isReplaced ? replaceLeafContent(leaf, binding) : bindLeaf(leaf, binding)
      changeLayout(
        tab,
        replaceLeaf(tab.root!, paneId, () => next),
      )
      focusPane(tabId, paneId)
      return paneId
    },
    reuseGitPane(tabId, paneId, wanted) {
      const tab = getTab(state, tabId)
      const shown = findLeaf(tab.root, paneId)
      if (!shown) return
      const binding = bindInPane(tab, shown, wanted)
      context.exitFullscreenBeforeTabMutation(tabId)
      changeLayout(
        tab,
        replaceLeaf(tab.root!, paneId, leaf => bindLeaf(leaf, binding)),
      )
      focusPane(tabId, paneId)
    },
    dropBinding(tab, paneId, zone, dropped, envId) {
      const projectId = envId && context.getProjectForBinding(dropped)?.id
      const near = projectId
        ? { ...tab, activeEnvByProject: { ...tab.activeEnvByProject, [projectId]: envId } }
        : undefined
      if (near && !tab.root) tab.activeEnvByProject = normalizeActiveEnvMap(near.activeEnvByProject)
      const binding = context.resolveBindingLabel(near ? context.bindInTab(near, dropped) : dropped)
      if (binding.kind === 'shell') context.rememberShellBinding(binding)
      const filled = paneId && zone !== 'center' ? null : fillTemplatePlaceholder(tab, paneId, binding)
      return thenOrNow(filled, place => {
        if (place) return place
        if (paneId) return insertBeside(tab, binding, paneId, zone, near)
        const anchor = getPreferredPaneId(state, tab)
        return placeWithDefaultTemplate(tab, binding, () => insertBeside(tab, binding, anchor, zone, near))
      })
    },
  }
}
