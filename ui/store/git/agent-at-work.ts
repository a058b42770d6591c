import { branchLabel } from '@shared/project-envs.ts'
import type { Foreseen, ForeseenChange } from '@shared/contract/git.ts'
import { isPathInside } from '@shared/paths.ts'
import { truncateAtWord } from '@/model/app/texts/text-excerpts.ts'
import { startedThreadTitle } from '@/model/ai/threads/thread-entries.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { askConfirmation } from '../app/confirmation.ts'
import { useVelmora } from '../useVelmora.ts'
import { hasOrders } from './orders-in-turn.ts'

/** Longer titles of threads are cut off, so that the rest of the sentence stays readable. */
const MAX_NAME = 32

/** Returns a function that tells if a folder lies in the checkout of a project or worktree, and so changes with its branch. */
function isInCheckoutOf(projectId: string, worktreePath: string | null): (folder: string) => boolean {
  const { state, getGitRepoSnapshot, getProjectById } = useVelmora()
  // If the project is a subfolder of its repository, a checkout changes the files outside of it, too.
  const roots = worktreePath
    ? [worktreePath]
    : [getProjectById(projectId)?.path, getGitRepoSnapshot(projectId)?.summary.rootPath]
  return folder =>
    roots.some(
      root =>
        root &&
        isPathInside(folder, root) &&
        !state.git.linkedWorktrees[projectId]?.some(
          ({ path }) => path.length > root.length && isPathInside(folder, path),
        ),
    )
}
/** Returns a sentence that names a running automation which commits or pushes the branch of a folder. Null if there is none. */
function describeAutomationAtWork(projectId: string, worktreePath: string | null): string | null {
  const { automationRuns, data } = useVelmora().state
  const isWithin = isInCheckoutOf(projectId, worktreePath)
  const run = Object.values(automationRuns.whole).find(
    ({ gitFolders, status }) => status === 'running' && gitFolders?.some(isWithin),
  )
  const name = run && data.automations.find(({ id }) => id === run.automationId)?.name
  return name ? `The automation “${name}” commits or pushes here, and would fail on another branch.` : null
}

/** Returns the names of threads whose agents are working in this folder or worktree. Null if there are none. */
function nameAgentsAtWork(
  projectId: string,
  worktreePath: string | null,
  place = 'in this folder',
): string | null {
  const isWithin = isInCheckoutOf(projectId, worktreePath)
  const [first, second, ...others] = Object.values(useVelmora().state.aiThreadSummaries)
    .filter(({ busy, cwd }) => busy && isWithin(cwd))
    .map(thread => `“${truncateAtWord(startedThreadTitle(thread) ?? thread.title, MAX_NAME)}”`)
  if (!second) return first ? `${first} works ${place}` : null
  return `${first} and ${others.length ? `${others.length + 1} others` : second} work ${place}`
}

/** Returns a sentence that names the agents working in a folder whose files will change. Null if there are none. */
export function describeAgentAtWork(
  projectId: string,
  goesOn: string,
  worktreePath: string | null = null,
  place?: string,
): string | null {
  const who = nameAgentsAtWork(projectId, worktreePath, place)
  return who && `${who} and would go on ${goesOn}.`
}
/** Adds the names of working agents to a message of success. For commands that don't ask first, such as pull. */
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
  // The message names the branch, because a message about another worktree may have been shown just before.
  const who = nameAgentsAtWork(projectId, worktreePath, branch ? `on ${branchLabel(branch)}` : undefined)
  const sentence = told && !told.endsWith('.') ? `${told}.` : told
  return who ? `${sentence} ${who}, from now on with the new files.`.trim() : told
}

export const foreseeChange =
  (projectId: string, change: Omit<ForeseenChange, 'cwd'>, worktreePath: string | null = null) =>
  async (): Promise<Foreseen | null> => {
    const cwd = worktreePath ?? useVelmora().getProjectById(projectId)?.path
    return cwd ? await invokeBackend('foresee_git_change', { cwd, ...change }) : null
  }

/** Describes the commits of a detached HEAD that no branch contains, and a checkout would lose; null if there are none. */
export async function describeCommitsLeft(
  projectId: string,
  worktreePath: string | null = null,
): Promise<string | null> {
  const { getGitLinkedWorktreeSnapshot, getGitRepoSnapshot, getProjectById } = useVelmora()
  const cwd = worktreePath ?? getProjectById(projectId)?.path
  const snapshot = worktreePath
    ? getGitLinkedWorktreeSnapshot(projectId, worktreePath)
    : getGitRepoSnapshot(projectId)
  if (!cwd || !snapshot?.summary.detached) return null
  const commits = await invokeBackend('describe_detached_git_commits', { cwd }).catch(() => null)
  return commits && `${commits}\n\nMake a branch first to keep ${commits.startsWith('One') ? 'it' : 'them'}.`
}

type Foresee = () => Promise<Foreseen | null>
/** Predicts which conflicts a git command would cause. If that is unknown, the result has none. */
async function lookAhead(cwd: string | undefined, foresee?: Foresee): Promise<Foreseen | null> {
  const unknown: Foreseen = { conflicts: [] }
  // Other commands are still waiting, and may change the folder first. A prediction would then be wrong.
  if (!foresee || !cwd || hasOrders(cwd)) return unknown
  return await foresee().catch(() => unknown)
}

/**
 * Asks before another branch or commit is checked out while an agent is working there, or if there is a `reason`. If git would
 * refuse the checkout anyway, the question is skipped, and the command shows its error. A `reason` or `note` is always shown.
 */
export async function mayMoveCheckout(
  projectId: string,
  question: {
    title: string
    confirmLabel: string
    goesOn: string
    reason?: string | null
    /** More information for the question, for example about files. Unlike `reason`, it isn't about lost commits. */
    note?: string | null
    /** Whether another branch or commit is checked out. Running automations that commit here would then fail. */
    switches?: boolean
    /** The worktree that changes, if it isn't the project's own folder, and its name in the question. */
    at?: [worktreePath: string | null, place: string]
    /** Predicts the conflicts. Resolves to null if git would refuse the command or has nothing to do. */
    foresee?: Foresee
    /** The predicted conflicts, if the caller knows them already. */
    foreseen?: Foreseen
  },
): Promise<boolean> {
  const { title, confirmLabel, foresee, goesOn, note, reason, switches, at = [] } = question
  const automation = switches ? describeAutomationAtWork(projectId, at[0] ?? null) : null
  const said = [reason, note, describeAgentAtWork(projectId, goesOn, ...at), automation].filter(Boolean)
  if (!said.length) return true
  const cwd = at[0] ?? useVelmora().getProjectById(projectId)?.path
  const foreseen = question.foreseen ?? (await lookAhead(cwd, foresee))
  // If git would refuse the command, the question is skipped, unless it has a `note` or `reason` that the person must read.
  if (!foreseen && !note && !reason) return true
  const [first, ...others] = foreseen?.conflicts ?? []
  const files = others.length ? `${first} and ${others.length} more` : first
  const description = [...said, first && `Conflicts are to be resolved in ${files}.`]
    .filter(Boolean)
    .join(' ')
  // Enter has started the command, and must not confirm the loss of commits as well.
  const confirmColor = reason ? 'error' : 'warning'
  const answer = await askConfirmation({ title, description, confirmLabel, confirmColor, needsAnswer: true })
  return answer === true
}

/** If the target branch is checked out somewhere, asks before a merge changes the files there. */
export async function mayMergeInto(
  projectId: string,
  name: string,
  into: string,
  foresee: Foresee,
): Promise<boolean> {
  const { getGitLinkedWorktrees, getGitRepoSnapshot } = useVelmora()
  const isInProject = getGitRepoSnapshot(projectId)?.summary.branch === into
  const worktree = getGitLinkedWorktrees(projectId).find(({ branch }) => branch === into)
  // If the branch isn't checked out anywhere, the merge changes no files that an agent could be using.
  if (!isInProject && !worktree) return true
  return await mayMoveCheckout(projectId, {
    title: `Merge ${name} into ${into}?`,
    goesOn: 'with the merged files',
    confirmLabel: 'Merge',
    at: [isInProject ? null : worktree!.path, `on ${into}`],
    foresee,
  })
}

/** Asks before commits from the remote change the files in a folder, by a merge or a rebase. */
export async function mayTakeIn(
  projectId: string,
  worktreePath: string | null,
  withRebase: boolean,
): Promise<boolean> {
  const { getGitLinkedWorktreeSnapshot, getGitRepoSnapshot, getProjectById, state } = useVelmora()
  const snapshot = worktreePath
    ? getGitLinkedWorktreeSnapshot(projectId, worktreePath)
    : getGitRepoSnapshot(projectId)
  // The question names the project, because another project may be shown by the time it appears.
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

/** Whether the upstream merges without conflicts, so that no question is needed. */
export async function canTakeIn(projectId: string, worktreePath: string | null = null): Promise<boolean> {
  const foresee = foreseeChange(projectId, { by: 'merge', name: '@{upstream}' }, worktreePath)
  return !(await foresee().catch(() => null))?.conflicts.length
}

/** Asks before a stash is applied in a folder where an agent is busy, but only if that would cause conflicts. */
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
