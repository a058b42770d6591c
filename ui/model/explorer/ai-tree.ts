/*
 * Builds the explorer tree of AI threads: a group for each project, with a row for each thread and
 * rows for starting a session or showing more. It keeps the order of the entries it gets, so they
 * must already be sorted as `sortThreadEntries` does. Which groups are expanded in full isn't
 * stored here but passed in by key.
 */
import type { AiSessionHistoryEntry } from '@shared/ai/thread-summary.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { threadDisplayTitle } from '../ai/threads/thread-entries.ts'
import { type ExplorerTreeNode, folderMissingNode, PROJECT_CAPTION } from './tree-nodes.ts'

export interface AiHistoryProjectGroup {
  project: Project | null
  /** The threads: pinned ones first, then the newest. */
  entries: readonly AiSessionHistoryEntry[]
}
interface AiNodeBase extends ExplorerTreeNode {
  project: Project | null
  children?: readonly AiTreeNode[]
}
export type AiTreeNode =
  | (AiNodeBase & { kind: 'group'; entries: readonly AiSessionHistoryEntry[] })
  | (AiNodeBase & { kind: 'entry'; entry: AiSessionHistoryEntry })
  | (AiNodeBase & { kind: 'new-session' | 'folder-missing' })
  | (AiNodeBase & { kind: 'show-more'; groupKey: string })

/**
 * Threads without a project share one fixed key. The same key identifies the group in `shownWhole`
 * and in the "Show more" row.
 */
export const aiTreeGroupKey = ({ project }: Pick<AiHistoryProjectGroup, 'project'>): string =>
  project?.id ?? '__orphan__'

/**
 * Compares times as text, so they must be in a format that sorts by time, such as ISO strings. The
 * given array isn't changed.
 */
export const sortThreadEntries = (entries: readonly AiSessionHistoryEntry[]): AiSessionHistoryEntry[] =>
  entries.toSorted((a, b) => Number(b.pinned) - Number(a.pinned) || (a.updatedAt < b.updatedAt ? 1 : -1))

export function buildAiTreeNodes(
  groups: readonly AiHistoryProjectGroup[],
  options: {
    /** Number of threads shown before "Show more". */
    limit: number
    /** Keys of the groups that show all threads. */
    shownWhole: ReadonlySet<string>
    /** Ids of the threads that are shown even beyond the limit, such as running ones. */
    listAlwaysShown: (threads: readonly AiSessionHistoryEntry[]) => readonly string[]
    isMissing: (projectId: string) => boolean
    inSpace: boolean
  },
): readonly AiTreeNode[] {
  const { inSpace, listAlwaysShown, isMissing, limit, shownWhole } = options
  const nodes = groups.map((group): AiTreeNode => {
    const { entries, project } = group
    const key = aiTreeGroupKey(group)
    const base = { project, projectId: project?.id ?? null }
    const always = new Set(listAlwaysShown(entries))
    // Threads that are always shown keep their place in the order and come on top of the limit, so
    // there can be more than `limit` rows.
    const first = entries.filter(({ id }, index) => index < limit || always.has(id))
    // A single group is never cut. Nor is one whose threads beyond the limit are all always shown,
    // as there would be nothing more to show. It stays true for an expanded group, which needs the
    // "Show less" row.
    const isCut = groups.length > 1 && entries.length > first.length
    const isWhole = shownWhole.has(key)
    const children: AiTreeNode[] = (isCut && !isWhole ? first : entries).map(entry => ({
      ...base,
      id: entry.id,
      kind: 'entry',
      label: threadDisplayTitle(entry),
      entry,
    }))
    if (isCut)
      children.push({
        ...base,
        id: `${key}__show-more`,
        kind: 'show-more',
        label: isWhole ? 'Show less' : `Show ${entries.length - first.length} more`,
        groupKey: key,
      })
    // The row "New session" stays when there are sessions, so that it is always found at the same place.
    if (!inSpace && project)
      children.unshift({ ...base, id: `${key}__new-session`, kind: 'new-session', label: 'New session' })
    // If the folder is missing, one row replaces all others, including "New session". In a space
    // this isn't checked.
    const isGone = !inSpace && project !== null && isMissing(project.id)
    return {
      ...base,
      id: key,
      kind: 'group',
      label: project?.name ?? 'Other sessions',
      entries,
      defaultExpanded: true,
      ui: PROJECT_CAPTION,
      children: isGone ? [{ ...folderMissingNode(project.id), project }] : children,
    }
  })
  const [only] = nodes
  // In a space the project's row would be redundant, so its children move to the top level. A
  // group without a project keeps its row.
  return inSpace && nodes.length === 1 && only?.project ? (only.children ?? []) : nodes
}
