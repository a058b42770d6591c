import { pluralizeCount } from '@shared/count-text.ts'
import type { GitWorktreeChange } from '@shared/contract/git.ts'
import {
  buildChangedFileTree,
  type ChangedFileTreeRow,
  listFolderIds,
  visibleTreeRows,
} from './changed-file-tree.ts'

export type GitChangeSectionId = 'conflicts' | 'staged' | 'unstaged'

export interface GitChangeSection {
  id: GitChangeSectionId
  title: string
  emptyLabel: string
  actionIcon: string
  actionLabel: string
  /** Property that holds the kind of change shown in this section's rows. */
  changeKindKey: 'stagedKind' | 'unstagedKind'
  changes: readonly GitWorktreeChange[]
  enableActionAll: boolean
  enableRevert: boolean
}
export interface GitSectionExpansion {
  collapsedSections: ReadonlySet<GitChangeSectionId>
  /** The open folders of a section; absent until one is closed or opened: all are open then. */
  expandedIds: Partial<Record<GitChangeSectionId, readonly string[]>>
}

export type GitChangeTreeRow = ChangedFileTreeRow<GitWorktreeChange>
export interface GitChangeHeader {
  section: GitChangeSection
  collapsed: boolean
  additions: number
  deletions: number
  folderIds: readonly string[]
  isAllExpanded: boolean
}
export type GitChangeListItem =
  | { kind: 'spacer'; rowId: string }
  | ({ kind: 'header'; rowId: string } & GitChangeHeader)
  | { kind: 'change'; rowId: string; section: GitChangeSection; row: GitChangeTreeRow }
  | { kind: 'empty'; rowId: string; label: string }

export const isConflictedChange = (change: GitWorktreeChange): boolean =>
  change.conflictStatus !== null || change.stagedKind === 'unmerged' || change.unstagedKind === 'unmerged'

/** Files that the lists of changes show. Git stages no other files, and none that has changed since. */
export interface SeenFiles {
  only: readonly string[]
  shown: Readonly<Record<string, string>>
}
/** Combines lists of changes. A file that is just being staged or unstaged may be in one of them, or in both. */
export function listSeen(...lists: (readonly GitWorktreeChange[])[]): SeenFiles {
  const shown = Object.fromEntries(lists.flat().map(({ path, fileKey }) => [path, fileKey]))
  return { only: Object.keys(shown), shown }
}

/** Staged changes that the person saw. Nothing else is committed, not even other lines of the same files. */
export interface SeenStaged {
  staged: Readonly<Record<string, string>>
}
export const listSeenStaged = (staged: readonly GitWorktreeChange[]): SeenStaged => ({
  staged: Object.fromEntries(staged.map(({ path, contentKey }) => [path, contentKey])),
})

/** Returns each conflicted change once. Git lists a conflicted path both as staged and as unstaged. */
export function listConflicts(
  staged: readonly GitWorktreeChange[],
  unstaged: readonly GitWorktreeChange[],
): GitWorktreeChange[] {
  const byPath = new Map<string, GitWorktreeChange>()
  for (const change of [...staged, ...unstaged])
    if (isConflictedChange(change) && !byPath.has(change.path)) byPath.set(change.path, change)
  return [...byPath.values()]
}

export function buildGitChangeSections(
  staged: readonly GitWorktreeChange[],
  unstaged: readonly GitWorktreeChange[],
): GitChangeSection[] {
  const conflicts = listConflicts(staged, unstaged)
  const sections: GitChangeSection[] = [
    {
      id: 'conflicts',
      title: 'Conflicts',
      emptyLabel: 'No conflicts.',
      actionIcon: 'i-lucide-wrench',
      actionLabel: 'Resolve',
      changeKindKey: 'unstagedKind',
      changes: conflicts,
      enableActionAll: false,
      enableRevert: false,
    },
    {
      id: 'staged',
      title: 'Staged Changes',
      emptyLabel: 'Nothing staged.',
      actionIcon: 'i-lucide-minus',
      actionLabel: 'Unstage',
      changeKindKey: 'stagedKind',
      changes: staged.filter(change => !isConflictedChange(change)),
      enableActionAll: true,
      enableRevert: false,
    },
    {
      id: 'unstaged',
      title: 'Changes',
      // "Working tree clean" would be wrong while there are conflicts.
      emptyLabel: conflicts.length ? 'No other changes.' : 'Working tree clean.',
      actionIcon: 'i-lucide-plus',
      actionLabel: 'Stage',
      changeKindKey: 'unstagedKind',
      changes: unstaged.filter(change => !isConflictedChange(change)),
      enableActionAll: true,
      enableRevert: true,
    },
  ]
  return sections.filter(({ id, changes }) => id !== 'conflicts' || changes.length)
}

export function buildChangeSectionItems(
  sections: readonly GitChangeSection[],
  { collapsedSections, expandedIds }: GitSectionExpansion,
): GitChangeListItem[] {
  return sections.flatMap((section, index) => {
    const { id, changes } = section
    const nodes = buildChangedFileTree(changes)
    const folderIds = listFolderIds(nodes)
    const open = new Set(expandedIds[id] ?? folderIds)
    const collapsed = collapsedSections.has(id)
    const sum = (key: 'additions' | 'deletions') => changes.reduce((total, change) => total + change[key], 0)
    const items: GitChangeListItem[] = index ? [{ kind: 'spacer', rowId: `spacer:${id}` }] : []
    items.push({
      kind: 'header',
      rowId: `header:${id}`,
      section,
      collapsed,
      additions: sum('additions'),
      deletions: sum('deletions'),
      folderIds,
      isAllExpanded: folderIds.length > 0 && folderIds.every(folder => open.has(folder)),
    })
    if (collapsed) return items
    if (!changes.length) return [...items, { kind: 'empty', rowId: `empty:${id}`, label: section.emptyLabel }]
    for (const row of visibleTreeRows(nodes, open))
      items.push({ kind: 'change', rowId: `change:${id}:${row.rowId}`, section, row })
    return items
  })
}

/** The label tells how many files are staged if others aren't, because only the staged ones will be committed. */
export function commitButtonLabel(staged: number, unstaged: number): string {
  if (!unstaged) return 'Commit'
  return staged ? `Commit ${pluralizeCount(staged, 'staged file')}` : 'Commit all'
}
