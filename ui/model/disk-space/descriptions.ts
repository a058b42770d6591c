/*
 * Puts the data of a disk report and of a cleanup into words. Items are described before a cleanup
 * by label and consequence, and afterwards by outcome. The reasons why something is in use or was
 * skipped share one vocabulary, describeDiskHolder. Paths are built in one place, joinDiskPath, so
 * that the paths from worktreeItemPaths can serve as keys into the map from describeDiskItems.
 */
import type {
  DiskCleanupAction,
  DiskCleanupOutcome,
  DiskHolder,
  DiskItem,
  DiskReport,
  DiskWorktree,
} from '@shared/contract/disk-space.ts'
import { pathBaseName } from './formats.ts'
import { diskItemLabel } from './kinds.ts'

/**
 * There is no default branch: under strict null checks, a kind that is added without a case fails
 * to compile.
 */
export function describeDiskHolder(holder: DiskHolder): string {
  switch (holder.kind) {
    case 'taskLease':
      return `task #${holder.number}`
    case 'terminal':
      return `terminal “${holder.title}”${holder.command ? ` · ${holder.command}` : ''}`
    case 'aiSession':
      return `AI session ${holder.title || holder.threadId}`
    case 'process':
      return `${holder.name} · pid ${holder.pid}`
    case 'openFile':
      return `open file · ${holder.name} · pid ${holder.pid}`
    case 'unreadableProcesses':
      return `${holder.count} processes that could not be inspected (${holder.names.join(', ')})`
    case 'recentlyModified':
      return `modified ${holder.minutesAgo} min ago`
    case 'guard':
      return holder.error
    case 'kept':
      return 'Output kept'
    case 'dirty':
      return 'Uncommitted or unpushed changes'
    case 'changedSinceScan':
      return 'Modified since scan'
    case 'unknownItem':
      return 'Item no longer in report'
    case 'overlap':
      return 'Included in another selected item'
    case 'cancelled':
      return 'Cancelled'
    case 'partialActivity':
      return 'Activity check incomplete'
  }
}
export function describeInUse(holders: readonly DiskHolder[]): string {
  // A recent change is no user, so it goes to the end of the text. Task 12 and a change 3 minutes
  // ago give "In use by task #12, modified 3 min ago"; the change alone gives "In use, modified 3
  // min ago".
  const users = holders.filter(({ kind }) => kind !== 'recentlyModified')
  const recent = holders.find(({ kind }) => kind === 'recentlyModified')
  const text = users.length ? `In use by ${users.map(describeDiskHolder).join(', ')}` : 'In use'
  return recent ? `${text}, ${describeDiskHolder(recent)}` : text
}

/** Joins a folder and a path in it, with the separator that the folder uses. */
function joinDiskPath(folder: string, relativePath: string): string {
  // An empty relative path stands for the folder itself, which is returned unchanged.
  if (!relativePath) return folder
  const separator = folder.includes('\\') ? '\\' : '/'
  // One separator at the end of the folder is dropped so that it isn't doubled: `C:\work\` and
  // `app/target` give `C:\work\app\target`.
  return folder.replace(/[/\\]$/, '') + separator + relativePath.replaceAll(/[/\\]/g, separator)
}
export function worktreeItemPaths(report: DiskReport | null): Map<string, string> {
  const pairs = (report?.worktrees ?? []).flatMap(({ items, path }) =>
    items.map(({ id, relativePath }) => [id, joinDiskPath(path, relativePath)] as const),
  )
  // Maps the id of an item to its full path. If an id occurs twice, the later path wins.
  return new Map(pairs)
}

/**
 * The kind is decisive where it has a consequence of its own. The ecosystem is only looked at for
 * the remaining kinds.
 */
function describeConsequence({ ecosystem, kind }: DiskItem, projectName: string): string {
  if (kind === 'wholeWorktree') return 'git worktree remove'
  if (kind === 'sharedTarget') return `Shared by every worktree of ${projectName}`
  if (kind === 'taskTarget') return 'Rebuilt by the next build of this task'
  if (kind === 'externalTarget') return 'Rebuilt by the next build that uses this folder'
  return ecosystem === 'node'
    ? 'Reinstalled by the next install'
    : 'Rebuilt by the next build in this worktree'
}
const ownerLabel = ({ branch, owner, path }: DiskWorktree) =>
  owner.kind === 'task' ? `#${owner.number} ${owner.title}` : branch || pathBaseName(path)

export interface DiskItemDetails {
  label: string
  consequence: string
}
/** Describes the items of a report, by their full paths. */
export function describeDiskItems(report: DiskReport | null): Map<string, DiskItemDetails> {
  const pairs = (report?.worktrees ?? []).flatMap(worktree =>
    worktree.items.map(
      item =>
        [
          joinDiskPath(worktree.path, item.relativePath),
          {
            label: `${diskItemLabel(item, worktree)} · ${ownerLabel(worktree)}`,
            consequence: describeConsequence(item, worktree.projectName),
          },
        ] as const,
    ),
  )
  return new Map(pairs)
}
/**
 * A branch is named only if the action says that it is kept; otherwise the text leaves open what
 * happens to it.
 */
export function describeWorktreeItemRemoval({ branchKept, kind }: DiskCleanupAction): string {
  if (kind !== 'removeWorktree') return 'Rebuilt by the next build in this worktree'
  return `git worktree remove. ${branchKept ? `Branch ${branchKept} stays` : 'Branch may also be removed'}`
}

/**
 * What is added to the outcome when a first attempt wasn't enough. Only the text for podman
 * depends on whether the item was removed in the end.
 */
const FALLBACKS: Readonly<
  Record<NonNullable<DiskCleanupOutcome['fallback']>, (isRemoved: boolean) => string>
> = {
  chmod: () => 'read-only files: chmod u+w, retried',
  podmanUnshare: isRemoved => (isRemoved ? 'removed via podman unshare' : 'podman unshare attempted'),
  clearReadOnly: () => 'read-only attribute cleared, retried',
}
export function describeCleanupOutcome({ fallback, result }: DiskCleanupOutcome, dryRun: boolean): string {
  const outcome =
    result.kind === 'skipped'
      ? `Skipped: ${describeDiskHolder(result.reason)}`
      : result.kind === 'failed'
        ? result.message
        : dryRun
          ? 'Would remove'
          : 'Removed'
  // The fallback is named for failures too: the message "Permission denied" after a try with
  // podman gives "Permission denied · podman unshare attempted".
  const tried = fallback && FALLBACKS[fallback](result.kind === 'removed')
  return [outcome, tried].filter(Boolean).join(' · ')
}
