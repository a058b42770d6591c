/*
 * Decides which actions a pull request offers and how its merge commit reads. One function picks
 * the main button, another builds the menu. The caller passes the id of the main action on to the
 * menu, so that no action is offered twice. Handlers run only when an action is chosen. The merge
 * message is computed separately, from the title, the head branch and the commits.
 */
import type { DropdownMenuItem } from '@nuxt/ui'
import type {
  MergeMethod,
  PullRequestActions,
  PullRequestCommit,
  PullRequestDetail,
} from '@shared/pull-requests/records.ts'
import { formatPullRequestNumber } from './references.ts'

export type PullRequestActionHandlers = Record<
  | 'merge'
  | 'enableAutoMerge'
  | 'disableAutoMerge'
  | 'markReady'
  | 'convertToDraft'
  | 'edit'
  | 'close'
  | 'reopen',
  () => unknown
>
export interface PullRequestPrimaryAction {
  id: 'autoMerge' | 'merge' | 'ready' | 'reopen'
  label: string
  icon: string
  disabled: boolean
  /**
   * Only the merge and auto-merge actions can have a reason. An empty one becomes null.
   */
  reason: string | null
  run: () => unknown
}

const MERGE_ICON = 'i-lucide-git-merge'
const ICON = 'i-lucide-git-pull-request'

export function pullRequestPrimaryAction(
  actions: PullRequestActions | null,
  handlers: PullRequestActionHandlers,
  busy: boolean,
): PullRequestPrimaryAction | null {
  if (!actions) return null
  const merge = { icon: MERGE_ICON, reason: actions.mergeBlockedReason || null }
  // Auto-merge is the main action only while a direct merge is impossible. This test has to come
  // before the plain `showMerge` one, which would return a disabled "Merge" instead.
  if (actions.showMerge && !actions.canMerge && actions.canEnableAutoMerge)
    return {
      ...merge,
      id: 'autoMerge',
      label: 'Enable auto-merge',
      disabled: busy,
      run: handlers.enableAutoMerge,
    }
  if (actions.showMerge)
    return {
      ...merge,
      id: 'merge',
      label: actions.mergeabilityChecking ? 'Checking if it can be merged…' : 'Merge',
      disabled: busy || !actions.canMerge,
      run: handlers.merge,
    }
  const other = { icon: ICON, reason: null, disabled: busy }
  if (actions.canMarkReady)
    return { ...other, id: 'ready', label: 'Ready for review', run: handlers.markReady }
  if (actions.canReopen) return { ...other, id: 'reopen', label: 'Reopen', run: handlers.reopen }
  return null
}

/** All actions other than the primary one. `kbds` are the shortcuts shown beside them. */
export function pullRequestSecondaryActions(
  actions: PullRequestActions | null,
  handlers: PullRequestActionHandlers,
  primaryId: PullRequestPrimaryAction['id'] | null,
  kbds?: { merge: string[]; edit: string[] },
): DropdownMenuItem[] {
  if (!actions) return []
  // The entry for enabling auto-merge needs no test of `primaryId`: it requires `canMerge`, while
  // auto-merge is the main action only without `canMerge`.
  const entries: [
    shown: boolean,
    label: string,
    icon: string,
    run: () => unknown,
    more?: DropdownMenuItem,
  ][] = [
    [
      actions.showMerge && primaryId !== 'merge',
      'Merge',
      MERGE_ICON,
      handlers.merge,
      { disabled: !actions.canMerge, ...(kbds && { kbds: kbds.merge }) },
    ],
    [
      actions.canMerge && actions.canEnableAutoMerge,
      'Enable auto-merge',
      'i-lucide-timer',
      handlers.enableAutoMerge,
    ],
    [actions.autoMerge, 'Disable auto-merge', 'i-lucide-timer-off', handlers.disableAutoMerge],
    [actions.canMarkReady && primaryId !== 'ready', 'Ready for review', ICON, handlers.markReady],
    [actions.canConvertToDraft, 'Convert to draft', 'i-lucide-file-pen-line', handlers.convertToDraft],
    [actions.canEditMetadata, 'Edit…', 'i-lucide-pencil', handlers.edit, kbds && { kbds: kbds.edit }],
    [actions.canClose, 'Close pull request', 'i-lucide-circle-x', handlers.close],
    [actions.canReopen && primaryId !== 'reopen', 'Reopen', ICON, handlers.reopen],
  ]
  // `onSelect` comes after `more`, so that nothing in `more` can replace it. `void` keeps a
  // handler's result, such as a promise, from reaching the menu.
  return entries.flatMap(([shown, label, icon, run, more]) =>
    shown ? [{ label, icon, ...more, onSelect: () => void run() }] : [],
  )
}

export const MERGE_METHOD_LABELS: Record<MergeMethod, string> = {
  merge: 'Create a merge commit',
  squash: 'Squash and merge',
  rebase: 'Rebase and merge',
}
/**
 * Limits the listed subjects, not the credits: of 60 commits, 50 subjects are listed, but the
 * credits of all 60 are kept.
 */
const MOST_SUBJECTS = 50

/** Matches the lines at the end of a commit message that name further authors, or vouch for the origin of the code. */
const CREDITS = /^(co-authored-by|signed-off-by):[ \t]*\S.*$/gim
/** Returns these lines of all commits, each once. After a squash, no other commit of the target branch has them. */
function listCredits(commits: readonly SquashedCommit[]): string[] {
  const lines = commits.flatMap(({ messageTooltip }) => messageTooltip.match(CREDITS) ?? [])
  // The lower-case key merges lines that differ only in case. A Map keeps the position of the
  // first such line and the spelling of the last.
  return [...new Map(lines.map(line => [line.trim().toLowerCase(), line.trim()])).values()]
}

type SquashedCommit = Pick<PullRequestCommit, 'subject' | 'messageTooltip'>
export function pullRequestMergeMessage(
  method: MergeMethod,
  pull: PullRequestDetail,
  commits: readonly SquashedCommit[] | null,
): { title: string; message: string } {
  const { headRef, headRepoFullName, isCrossRepository, summary } = pull
  const title = summary.title.trim()
  // At GitLab, "#7" in a commit would name an issue, and the commit would be listed there.
  const number = formatPullRequestNumber(pull, summary.number)
  // A rebase makes no merge or squash commit, so there is no message to propose.
  if (method === 'rebase') return { title: '', message: '' }
  if (method === 'squash') {
    const all = commits ?? []
    const subjects = all.slice(0, MOST_SUBJECTS).map(({ subject }) => `* ${subject}`)
    // Dropping empty parts avoids stray blank lines when there are no commits or no credits.
    const message = [subjects, listCredits(all)].map(lines => lines.join('\n')).filter(Boolean)
    return { title: `${title} (${number})`, message: message.join('\n\n') }
  }
  // The owner is added only for a branch of another repository: `ann/shop` and `cards` give
  // `ann/cards`. If that repository's name is missing, the branch stands alone.
  const owner = isCrossRepository && headRepoFullName?.split('/')[0]
  const head = owner ? `${owner}/${headRef}` : headRef
  return { title: `Merge pull request ${number} from ${head}`, message: title }
}
