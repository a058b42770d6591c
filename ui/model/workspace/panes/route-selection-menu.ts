/*
 * Builds the menu of targets for selected text. The candidates are split into panes of the same
 * tab, panes of other tabs and explicit targets, and each becomes an entry that routes to its
 * pane. A last group holds the actions that need no existing target. Entries only carry their
 * action as data; nothing is sent or copied here.
 */
import type { MenuEntry, MenuGroups } from '../../app/menu-entry.ts'
import type { RoutingCandidate, RoutingChoice } from './open-intents.ts'

export type RouteSelectionAction =
  | { type: 'route'; paneId: string; threadId?: string }
  | { type: 'routeNew' }
  | { type: 'createTask' }
  | { type: 'copy' }

export interface SplitCandidates<C> {
  sameTab: C[]
  otherTabs: C[]
  /** Targets that are never chosen automatically. */
  tasks: C[]
}
export function splitRouteCandidates<C extends Pick<RoutingCandidate, 'routing' | 'isSameTab'>>(
  candidates: readonly C[],
): SplitCandidates<C> {
  const panes = candidates.filter(({ routing }) => routing !== 'explicit')
  const explicit = candidates.filter(({ routing }) => routing === 'explicit')
  // Sorting is stable and works on a copy: explicit targets of the same tab move to the front, and
  // otherwise the order of the candidates is kept.
  return {
    sameTab: panes.filter(({ isSameTab }) => isSameTab),
    otherTabs: panes.filter(({ isSameTab }) => !isSameTab),
    tasks: explicit.toSorted((a, b) => Number(b.isSameTab) - Number(a.isSameTab)),
  }
}

export function buildRouteSelectionMenu(options: {
  candidates: readonly RoutingChoice[]
  /** The pane that the shortcut would choose. */
  defaultPaneId: string | null
  canCreateTask: boolean
}): MenuGroups<RouteSelectionAction> {
  const { candidates, canCreateTask, defaultPaneId } = options
  const { sameTab, otherTabs, tasks } = splitRouteCandidates(candidates)
  // A candidate for a particular thread doesn't get the command, even in the default pane.
  // Otherwise several entries with the same pane could claim the shortcut.
  const entry = (candidate: RoutingChoice): MenuEntry<RouteSelectionAction> => ({
    // Overlays belong to another tab, but are visible above this one.
    label:
      candidate.isSameTab || candidate.isVisible ? candidate.label : `${candidate.label} (other workspace)`,
    description: candidate.detail,
    icon: candidate.icon ?? 'i-lucide-sparkles',
    command:
      candidate.paneId === defaultPaneId && !candidate.threadId ? 'sendSelectionToAiPrompt' : undefined,
    action: { type: 'route', paneId: candidate.paneId, threadId: candidate.threadId },
  })
  const others: MenuEntry<RouteSelectionAction>[] = [
    {
      label: 'Send to new AI thread…',
      icon: 'i-lucide-message-square-plus',
      action: { type: 'routeNew' },
    },
    ...(canCreateTask
      ? [
          {
            label: 'New task from selection…',
            icon: 'i-lucide-circle-dot',
            action: { type: 'createTask' } as const,
          },
        ]
      : []),
    { label: 'Copy with location', icon: 'i-lucide-copy', action: { type: 'copy' } },
  ]
  // Empty groups are dropped. The last group has at least the entries for a new thread and for
  // copying, so the menu is never empty.
  return [...[sameTab, otherTabs, tasks].map(part => part.map(entry)), others].filter(({ length }) => length)
}
