/*
 * Turns inbox items into the entries of the visible list. The steps are separate functions for
 * filtering, sorting, grouping and flattening into captions and rows. Sorting has to come before
 * grouping, because a group only picks its items from the sequence it is given. The functions
 * return new arrays and leave their input as it was.
 */
import type { Project } from '@shared/contract/workspace.ts'
import { compareInboxAges, compareInboxItems, type InboxItem } from './inbox-item.ts'
import { INBOX_KINDS, type InboxItemKind } from './item-kinds.ts'
import type { InboxTriageState } from './triage-state.ts'

export interface InboxListGroup {
  key: string
  /** Empty if the list has only one group. */
  label: string
  projectId: string | null
  items: readonly InboxItem[]
  /** Number of items without those that are done. A done item stays in the list while the person is looking at it. */
  count: number
}

type Filters = Pick<InboxTriageState, 'projectFilter' | 'kindFilter' | 'unreadOnly' | 'seen'>

/** `held` is the item that was opened last. It stays in the list of unread items until another one is opened. */
export function filterInboxItems(
  items: readonly InboxItem[],
  { kindFilter, projectFilter, seen, unreadOnly }: Filters,
  held: { key: string; occurrence: string } | null,
): InboxItem[] {
  // An item is unread while the occurrence stored in `seen` differs from its own. The second
  // condition covers the item just opened: with '2' stored as seen and '2' held, it stays, and it
  // drops out once another item is held.
  const isUnread = ({ key, occurrence }: InboxItem) =>
    seen[key] !== occurrence || (held?.key === key && held.occurrence === seen[key])
  // An empty filter lets everything pass. As soon as a project filter is set, items without a
  // project are hidden.
  return items.filter(
    item =>
      (!projectFilter.length || (item.projectId !== null && projectFilter.includes(item.projectId))) &&
      (!kindFilter.length || kindFilter.includes(item.kind)) &&
      (!unreadOnly || isUnread(item)),
  )
}

export function sortInboxList(items: readonly InboxItem[], sort: InboxTriageState['sort']): InboxItem[] {
  return items.toSorted(sort === 'needsYou' ? compareInboxItems : compareInboxAges)
}

/** Groups the items for the list. Within a group, they keep their order. */
export function groupInboxItems(
  items: readonly InboxItem[],
  groupBy: InboxTriageState['groupBy'],
  projects: readonly Project[],
  isLeaving: (item: InboxItem) => boolean = () => false,
): InboxListGroup[] {
  if (!items.length) return []
  function group(
    key: string,
    label: string,
    belongs: (item: InboxItem) => boolean,
    projectId: string | null = null,
  ): InboxListGroup {
    const found = items.filter(belongs)
    return { key, label, projectId, items: found, count: found.filter(item => !isLeaving(item)).length }
  }
  // Each grouping is a function, so only the chosen one is computed.
  const groups = {
    none: () => [group('all', '', () => true)],
    project() {
      // 'Other' collects items without a project and those whose project isn't in the list, so
      // that neither disappears from the view.
      const known = new Set<string | null>(projects.map(({ id }) => id))
      return [
        ...projects.map(({ id, name }) => group(`project:${id}`, name, item => item.projectId === id, id)),
        group('other', 'Other', item => !known.has(item.projectId)),
      ]
    },
    kind: () =>
      Object.entries(INBOX_KINDS).map(([kind, { caption }]) =>
        group(kind, caption, item => item.kind === (kind as InboxItemKind)),
      ),
    urgency: () => [
      group('needsYou', 'Needs you', ({ bucket }) => bucket === 'needsYou'),
      group('updates', 'Updates', ({ bucket }) => bucket === 'update'),
    ],
  }
  // Looks at the items and not at `count`: a group whose last item is done has a count of 0 but
  // must stay while that item is still shown.
  return groups[groupBy]().filter(({ items: found }) => found.length > 0)
}

export type InboxListEntry =
  | { id: string; type: 'caption'; group: InboxListGroup; first: boolean }
  | { id: string; type: 'row'; item: InboxItem }

export function flattenInboxGroups(groups: readonly InboxListGroup[]): InboxListEntry[] {
  // A group without a label adds only its rows. The prefixes keep the ids of captions and rows
  // apart, and the row ids are unique only as long as no item belongs to two groups.
  return groups.flatMap((group, index): InboxListEntry[] => [
    ...(group.label
      ? [{ id: `caption:${group.key}`, type: 'caption', group, first: index === 0 } as const]
      : []),
    ...group.items.map(item => ({ id: `row:${item.key}`, type: 'row', item }) as const),
  ])
}
export function inboxListEntrySize(entry: InboxListEntry): number {
  if (entry.type === 'row') return 54
  return entry.first ? 32 : 44
}
