/*
 * Shows the toasts that let the user cancel a default template that was applied, or apply one that
 * wasn't. Each toast remembers the pane and the panes of its tab when it is shown, and looks them
 * up again when a button is clicked. If the pane has changed or others were added, the click
 * changes nothing. Otherwise the layout is changed as a history step, and bindings that are gone
 * afterwards are queued for detaching.
 */
import type { CommandResult } from '@shared/contract/index.ts'
import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { findLeaf, listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { findWorkspaceTemplate } from '@/model/workspace/templates.ts'
import { type Toast, useToastQueue } from '@/platform/toast-queue.ts'
import { replaceLeaf } from '../base/layout-changes.ts'
import type { WorkspaceContext } from '../base/workspace-context.ts'
import { findWorkspaceTab } from '@/model/workspace/tabs/tab-lookup.ts'

const DURATION_MS = 10_000

export type DefaultTemplateCandidate = NonNullable<CommandResult<'get_default_workspace_template_candidate'>>
/**
 * Applies a template to a tab, around the given pane. If the tab was changed during the request, leaves it as it is and resolves
 * to null.
 */
export type ApplyTemplateToPane = (
  tab: WorkspaceTab,
  binding: PaneBinding,
  candidate: DefaultTemplateCandidate,
  paneId: string,
) => Promise<string | null>
interface DefaultTemplateSnapshot {
  tab: WorkspaceTab
  paneId: string
  binding: PaneBinding
  /**
   * Name of the tab before a template was applied, which may have renamed a dashboard. Cancel
   * restores it.
   */
  beforeName: string
}
export interface DefaultTemplateToasts {
  showAutoApplied: (placed: DefaultTemplateSnapshot, applied: DefaultTemplateCandidate) => void
  showConfirm: (placed: DefaultTemplateSnapshot, candidate: DefaultTemplateCandidate) => void
}

/**
 * Shows a toast after a pane was opened. If the default template was applied, the toast offers to undo that; otherwise it offers
 * to apply the template.
 */
export function createDefaultTemplateToasts(
  context: WorkspaceContext,
  applyTemplateToPane: ApplyTemplateToPane,
): DefaultTemplateToasts {
  const { state } = context

  /**
   * Returns a function that finds the pane again. Its result is null if the pane has changed, or if others were added to the tab.
   */
  function remember({
    tab,
    paneId,
    binding,
  }: DefaultTemplateSnapshot): () => { tab: WorkspaceTab; leaf: LayoutLeaf } | null {
    const tabId = tab.id
    // Closing other panes is tolerated, adding some isn't. With a, b and c known, a tab with a and
    // b still matches, but one with a, b and d doesn't.
    const known = new Set(listLayoutPanes(tab.root).map(({ id }) => id))
    return () => {
      const open = findWorkspaceTab(state, tabId)
      const leaf = findLeaf(open?.root ?? null, paneId)
      // Only the kind of binding is compared. A pane that was closed has none, so it doesn't match
      // either.
      const isAsItWas = leaf?.binding?.kind === binding.kind
      return isAsItWas && listLayoutPanes(open!.root).every(({ id }) => known.has(id))
        ? { tab: open!, leaf }
        : null
    }
  }
  function show(toast: Pick<Toast, 'title' | 'description'>, actions: Record<string, () => unknown>): void {
    const queue = useToastQueue()
    const { id } = queue.add({
      ...toast,
      icon: 'lucide:layout-grid',
      color: 'primary',
      duration: DURATION_MS,
      actions: Object.entries(actions).map(([label, act]) => ({
        label,
        color: label === 'Apply' ? 'primary' : 'neutral',
        variant: 'outline',
        // The toast is removed on any click, without waiting for an action that is still running.
        onClick() {
          act()
          queue.remove(id)
        },
      })),
    })
  }

  return {
    showAutoApplied(placed, { template }) {
      const find = remember(placed)
      // Read when the toast is shown, so it includes a name set by the template. If the
      // dashboard's name differs from it later, it was renamed since, and Cancel keeps that name.
      const nameThen = placed.tab.name
      show(
        { title: 'Default template applied', description: `Applied "${template.name}".` },
        {
          Cancel() {
            const found = find()
            if (!found) return
            const { tab, leaf } = found
            const removed = context.snapshotPaneBindings()
            context.commitHistoryMutation(() => {
              context.exitFullscreenBeforeTabMutation(tab.id)
              if (tab.kind === 'dashboard' && tab.name === nameThen) tab.name = placed.beforeName
              // The single pane becomes the whole layout again, which drops all other panes of the
              // template.
              context.changeLayout(tab, leaf)
              context.focusPane(tab.id, leaf.id)
            })
            context.queuePaneDetach(removed())
          },
        },
      )
    },
    showConfirm(placed, candidate) {
      const find = remember(placed)
      async function apply(): Promise<void> {
        const found = find()
        // The template is looked up again, because it may have been changed or deleted while the
        // toast was open.
        const template = findWorkspaceTemplate(state, candidate.template.id)
        if (!found || !template) return
        const { tab, leaf } = found
        const removed = context.snapshotPaneBindings()
        await context.commitHistoryMutationAsync(async () => {
          const binding = leaf.binding ?? placed.binding
          const paneId = await applyTemplateToPane(tab, binding, { ...candidate, template }, leaf.id)
          // Null means that the tab was changed during the request. Its layout is then left alone.
          if (!paneId) return
          const { envBindings, pinnedEnvId, titleOverride } = leaf
          // Settings the pane had before take precedence over those from the template, which only
          // fill in what was missing. A title the user gave the pane therefore survives.
          const kept = replaceLeaf(tab.root!, paneId, next => ({
            ...next,
            envBindings: envBindings ?? next.envBindings,
            pinnedEnvId: pinnedEnvId ?? next.pinnedEnvId,
            titleOverride: titleOverride ?? next.titleOverride,
          }))
          context.changeLayout(tab, kept)
          context.focusPane(tab.id, paneId)
        })
        // Runs after the awaited mutation, so that panes replaced by the template's layout are
        // taken into account.
        context.queuePaneDetach(removed())
      }
      show(
        {
          title: 'Apply default template?',
          description: `Use "${candidate.template.name}" for this workspace.`,
        },
        { Apply: () => void apply().catch(context.setError), Skip() {} },
      )
    },
  }
}
