import { branchLabel } from '@shared/project-envs.ts'
import type { Foreseen, ForeseenChange } from '@shared/contract/git.ts'
import { isPathInside } from '@shared/paths.ts'
import { truncateAtWord } from '@/model/app/texts/text-excerpts.ts'
import { startedThreadTitle } from '@/model/ai/threads/thread-entries.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { askConfirmation } from '../app/confirmation.ts'
import { useVelmora } from '../useVelmora.ts'
import { hasOrders } from './orders-in-turn.ts'

/** What is said of a thread matters more than all of its name. */
const MAX_NAME = 32

/** Says which threads are at work, or wait for an answer, in a project's own folder or in one of its worktrees; null when none is. */
function nameAgentsAtWork(
  projectId: string,
  worktreePath: string | null,
  place = 'in this folder',
): string | null {
  const { state, getGitRepoSnapshot, getProjectById } = useVelmora()
  // A project may lie below the top of its repository, whose files change as one.
  const folders = worktreePath
    ? [worktreePath]
    : [getProjectById(projectId)?.path, getGitRepoSnapshot(projectId)?.summary.rootPath]
  const isWithin = (cwd: string) =>
    folders.some(
      folder =>
        folder &&
        isPathInside(cwd, folder) &&
        !state.git.linkedWorktrees[projectId]?.some(
          ({ path }) => path.length > folder.length && isPathInside(cwd, path),
        ),
    )
  const [first, second, ...others] = Object.values(state.aiThreadSummaries)
    .filter(({ busy, cwd }) => busy && isWithin(cwd))
    .map(thread => `“${truncateAtWord(startedThreadTitle(thread) ?? thread.title, MAX_NAME)}”`)
  if (!second) return first ? `${first} works ${place}` : null
  return `${first} and ${others.length ? `${others.length + 1} others` : second} work ${place}`
}

/** Says who works in a folder whose files are about to change, and how they would go on; null when nobody is. */
export function describeAgentAtWork(
  projectId: string,
  goesOn: string,
  worktreePath: string | null = null,
  place?: string,
): string | null {
  const who = nameAgentsAtWork(projectId, worktreePath, place)
  return who && `${who} and would go on ${goesOn}.`
}
/** The same where nobody is asked, as for a pull: joined to what is told once the files have changed. */
export function addAgentAtWork(
  projectId: string,
  told: string = '',
  worktreePath: string | null = null,
): string {
  const { getGitLinkedWorktreeSnapshot, getGitRepoSnapshot } = useVelmora()
  const snapshot = worktreePath
    ? getGitLinkedWorktreeSnapshot(projectId, worktreePath)
    : getGitRepoSnapshot(projectId)
  const branch = snapshot?.summary.branch
  // A worktree may have been spoken of just before.
  const who = nameAgentsAtWork(projectId, worktreePath, branch ? `on ${branchLabel(branch)}` : undefined)
  const sentence = told && !told.endsWith('.') ? `${told}.` : told
  return who ? `${sentence} ${who}, from now on with the new files.`.trim() : told
}

/** For a question about the project's own folder, or one of its worktrees. */
export const foreseeChange =
  (projectId: string, change: Omit<ForeseenChange, 'cwd'>, worktreePath: string | null = null) =>
  async (): Promise<Foreseen | null> => {
    const cwd = worktreePath ?? useVelmora().getProjectById(projectId)?.path
    return cwd ? await invokeBackend('foresee_git_change', { cwd, ...change }) : null
  }

/** The commits that were made without a branch, and that nobody would find again; null when there are none. */
export async function describeCommitsLeft(projectId: string): Promise<string | null> {
  const { getGitRepoSnapshot, getProjectById } = useVelmora()
  const cwd = getProjectById(projectId)?.path
  if (!cwd || !getGitRepoSnapshot(projectId)?.summary.detached) return null
  const commits = await invokeBackend('describe_detached_git_commits', { cwd }).catch(() => null)
  return commits && `${commits}\n\nMake a branch first to keep ${commits.startsWith('One') ? 'it' : 'them'}.`
}

type Foresee = () => Promise<Foreseen | null>
/** Asks git for the conflicts that a change would bring. Where git can't tell, the person is asked without them. */
async function lookAhead(cwd: string | undefined, foresee?: Foresee): Promise<Foreseen | null> {
  const unknown: Foreseen = { conflicts: [] }
  // Commands that are still to run in the folder may change the answer.
  if (!foresee || !cwd || hasOrders(cwd)) return unknown
  return await foresee().catch(() => unknown)
}

/**
 * To be asked before a project's folder goes to another branch or commit: an agent at work there would go on with other
 * files. A reason of its own is asked about in any case, with the same question. Otherwise nobody is asked about what git then
 * refuses: it is tried, and tells why not.
 */
export async function mayMoveCheckout(
  projectId: string,
  question: {
    title: string
    confirmLabel: string
    goesOn: string
    reason?: string | null
    /** What else the person may not know of, by which nothing is lost. */
    note?: string | null
    /** Of one of its worktrees instead, and how that is called where the person is. */
    at?: [worktreePath: string | null, place: string]
    /** Gives null where git would refuse it, or has nothing to do. */
    foresee?: Foresee
    /** Where that is known already. */
    foreseen?: Foreseen
  },
): Promise<boolean> {
  const { title, confirmLabel, foresee, goesOn, note, reason, at = [] } = question
  const said = [reason, note, describeAgentAtWork(projectId, goesOn, ...at)].filter(Boolean)
  if (!said.length) return true
  const cwd = at[0] ?? useVelmora().getProjectById(projectId)?.path
  const foreseen = question.foreseen ?? (await lookAhead(cwd, foresee))
  // Who may mean another place, or could lose commits, is told of it first.
  if (!foreseen && !note && !reason) return true
  const [first, ...others] = foreseen?.conflicts ?? []
  const files = others.length ? `${first} and ${others.length} more` : first
  const description = [...said, first && `Conflicts are to be resolved in ${files}.`]
    .filter(Boolean)
    .join(' ')
  // What could cost commits isn't confirmed by the Enter that asked for it.
  const confirmColor = reason ? 'error' : 'warning'
  const answer = await askConfirmation({ title, description, confirmLabel, confirmColor, needsAnswer: true })
  return answer === true
}

/** The same before something is merged into a branch, wherever that is checked out. */
export async function mayMergeInto(
  projectId: string,
  name: string,
  into: string,
  foresee: Foresee,
): Promise<boolean> {
  const { getGitLinkedWorktrees, getGitRepoSnapshot } = useVelmora()
  const isInProject = getGitRepoSnapshot(projectId)?.summary.branch === into
  const worktree = getGitLinkedWorktrees(projectId).find(({ branch }) => branch === into)
  // Elsewhere the branch moves without any files.
  if (!isInProject && !worktree) return true
  return await mayMoveCheckout(projectId, {
    title: `Merge ${name} into ${into}?`,
    goesOn: 'with the merged files',
    confirmLabel: 'Merge',
    at: [isInProject ? null : worktree!.path, `on ${into}`],
    foresee,
  })
}

/** The same before what was fetched is taken into a branch that is checked out. */
export async function mayTakeIn(
  projectId: string,
  worktreePath: string | null,
  withRebase: boolean,
): Promise<boolean> {
  const { getGitLinkedWorktreeSnapshot, getGitRepoSnapshot, getProjectById, state } = useVelmora()
  const snapshot = worktreePath
    ? getGitLinkedWorktreeSnapshot(projectId, worktreePath)
    : getGitRepoSnapshot(projectId)
  // A remote takes its time, and they may have gone on to another project.
  const where = state.data.projects.length > 1 ? ` of ${getProjectById(projectId)?.name}` : ''
  const { branch, upstream } = snapshot?.summary ?? {}
  const [theirs, ours] = [upstream ?? 'what is new', branch ?? 'HEAD']
  const [title, confirmLabel, done] = withRebase
    ? [`Rebase ${ours} onto ${theirs}?`, 'Rebase', 'rebased']
    : [`Merge ${theirs} into ${ours}?`, 'Merge', 'merged']
  const by = withRebase ? 'rebase' : 'merge'
  return await mayMoveCheckout(projectId, {
    title,
    goesOn: `with the ${done} files`,
    confirmLabel,
    at: [worktreePath, `on ${ours}${where}`],
    foresee: foreseeChange(projectId, { by, name: upstream ?? '@{upstream}' }, worktreePath),
  })
}

/** Where nobody is asked, no conflicts come under the hands of who works there. */
export async function canTakeIn(projectId: string, worktreePath: string | null = null): Promise<boolean> {
  const foresee = foreseeChange(projectId, { by: 'merge', name: '@{upstream}' }, worktreePath)
  return !(await foresee().catch(() => null))?.conflicts.length
}

/** A stash is one's own work, and only told of where it fits. */
export async function mayBringBack(
  projectId: string,
  stashId: string,
  worktreePath: string | null,
  [title, confirmLabel]: [title: string, confirmLabel: string],
): Promise<boolean> {
  if (!describeAgentAtWork(projectId, '', worktreePath)) return true
  const foresee = foreseeChange(projectId, { by: 'stash', name: stashId }, worktreePath)
  const foreseen = await foresee().catch(() => null)
  if (!foreseen?.conflicts.length) return true
  const at: [string | null, string] = [worktreePath, 'in this folder']
  return await mayMoveCheckout(projectId, { title, confirmLabel, goesOn: 'with its changes', at, foreseen })
}
