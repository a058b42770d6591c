/*
 * Creates, applies, pops and drops stashes, and reports the outcome in a toast. Commands run
 * through `tell`, which shows success only when a new list comes back. `restore` builds both apply
 * and pop, adding a question before the command. The variants for the latest stash take a turn in
 * the queue, read the list again, check that the stash is the one meant, and then reuse those same
 * two functions.
 */
import { pluralizeCount } from '@shared/count-text.ts'
import type { GitStash } from '@shared/contract/git.ts'
import type { Toast } from '@/platform/toast-queue.ts'
import { askConfirmation } from '../app/confirmation.ts'
import { useVelmora } from '../useVelmora.ts'
import { addAgentAtWork, mayBringBack } from './agent-at-work.ts'
import { useGitOutcomeToasts } from './git-action-outcome.ts'
import type { GitActionOptions } from './git-mutations.ts'

/**
 * The list after the change, or null if the person declined, the command failed or there was no
 * stash to use.
 */
type Stashes = Promise<GitStash[] | null>
/** Applies a stash in the project's own folder or in a worktree. All of them share one list of stashes. */
type OneStash = (projectId: string, stash: GitStash, worktreePath?: string | null) => Stashes
/**
 * Takes no stash, because the newest one is looked up only when its turn comes.
 */
type LatestStash = (projectId: string, worktreePath?: string | null) => Stashes

export interface GitStashActions {
  createStash: (
    projectId: string,
    options: Pick<GitActionOptions, 'onDone' | 'worktreePath'> & {
      message?: string
      includeUntracked?: boolean
    },
  ) => Stashes
  /**
   * Applying keeps the entry in the list, while popping removes it.
   */
  applyStash: OneStash
  popStash: OneStash
  /** Deletes a stash, after asking for confirmation. */
  dropStash: OneStash
  popLatestStash: LatestStash
  applyLatestStash: LatestStash
}

export function useGitStashActions(): GitStashActions {
  const store = useVelmora()
  const toasts = useGitOutcomeToasts()
  // Takes the first of these that is not empty, so a stash with a blank message is shown by its
  // short hash.
  const labelOf = ({ message, shortSha, id }: GitStash) => message.trim() || shortSha || id

  // Runs one command and describes its result. `describe` receives the new list, so a text can
  // depend on how many stashes there are now.
  async function tell(
    projectId: string,
    run: (options: GitActionOptions) => Stashes,
    icon: string,
    failure: {
      title: string
      fallback: string
      ref?: string
      /**
       * Null is for a caller that already holds a turn, as the variants for the latest stash do.
       */
      turnIn?: string | null
      worktreePath?: string | null
    },
    title: string,
    describe: (list: GitStash[]) => string,
    { color = 'success', actions }: Pick<Partial<Toast>, 'color' | 'actions'> = {},
  ): Stashes {
    const list = await toasts.attempt(run, { ...failure, icon, projectId })
    // An empty list is still truthy, so removing the last stash is reported as a success too.
    if (list) toasts.tell(color, icon, title, describe(list), actions)
    return list
  }
  // The first call fixes the command and its texts, the second supplies the stash. Apply and pop
  // thereby share the same question and the same order of steps.
  const restore =
    (
      change: typeof store.popGitStash,
      icon: string,
      failure: { title: string; fallback: string },
      title: string,
      done: string,
    ) =>
    async (
      projectId: string,
      stash: GitStash,
      worktreePath?: string | null,
      turn: { turnIn?: null } = {},
    ) => {
      // "Pop stash failed" becomes "Pop stash", which serves as both the question and the button.
      // The titles passed in therefore have to end in " failed".
      const name = failure.title.replace(/ failed$/, '')
      const words: [string, string] = [`${name} "${labelOf(stash)}"?`, name]
      // Comes before the command, so a refusal leaves both the files and the list untouched.
      if (!(await mayBringBack(projectId, stash.id, worktreePath ?? null, words))) return null
      return await tell(
        projectId,
        options => change(projectId, stash.id, { ...options, worktreePath }),
        icon,
        { ...failure, ref: stash.id, worktreePath, ...turn },
        title,
        () => addAgentAtWork(projectId, `"${labelOf(stash)}" ${done}`, worktreePath),
      )
    }
  const apply = restore(
    store.applyGitStash,
    'download',
    { title: 'Apply stash failed', fallback: 'The stash could not be applied.' },
    'Applied stash',
    'applied. The stash entry is still saved.',
  )
  const pop = restore(
    store.popGitStash,
    'archive-restore',
    { title: 'Pop stash failed', fallback: 'The stash could not be popped.' },
    'Popped stash',
    'applied and removed from the stash list.',
  )
  /** The latest stash may have been made in another worktree that still exists. Asks whether the person means that stash. */
  async function isMeant(
    verb: string,
    projectId: string,
    stash: GitStash,
    worktreePath?: string | null,
  ): Promise<boolean> {
    // The project's own folder gets the path null, matching how a missing `worktreePath` is
    // compared below.
    const own = { branch: store.getGitRepoSnapshot(projectId)?.summary.branch, path: null }
    const checkouts = [own, ...store.getGitLinkedWorktrees(projectId)]
    // The check for a branch skips checkouts without one. Otherwise a missing name on both sides
    // would count as a match.
    const from = checkouts.find(({ branch }) => branch && branch === stash.branchName)
    // No question if the branch has no folder now, or if the stash was made in the very folder it
    // goes to.
    if (!from || from.path === (worktreePath ?? null)) return true
    const here = checkouts.find(({ path }) => path === (worktreePath ?? null))?.branch ?? 'this folder'
    const answer = await askConfirmation({
      title: `${verb} a stash of ${from.branch}?`,
      description: `The latest stash, "${labelOf(stash)}", was made on ${from.branch}, which has a folder of its own. It would be applied to ${here}.`,
      confirmLabel: verb,
    })
    return answer === true
  }
  const onLatest =
    (verb: 'Pop' | 'Apply', run: typeof pop): LatestStash =>
    (projectId, worktreePath) => {
      const failure = {
        title: `Could not ${verb.toLowerCase()} the latest stash`,
        icon: 'archive',
        worktreePath,
      }
      return toasts.inTurn(projectId, failure, async () => {
        // Read inside the turn, because a queued command may have added or removed a stash. The
        // first entry is the latest.
        const [latest] = await store.refreshGitStashes(projectId)
        if (latest) {
          const isSure = await isMeant(verb, projectId, latest, worktreePath)
          // The turn is already held here, so null keeps the command from queuing behind itself.
          return isSure ? await run(projectId, latest, worktreePath, { turnIn: null }) : null
        }
        const name = store.getProjectById(projectId)?.name ?? 'project'
        toasts.tell('info', 'archive', 'No stashes', `There is nothing to ${verb.toLowerCase()} on ${name}.`)
        return null
      })
    }

  return {
    // These wrappers leave out the fourth parameter, so that only `onLatest` can skip the queue.
    applyStash: (projectId, stash, worktreePath) => apply(projectId, stash, worktreePath),
    popStash: (projectId, stash, worktreePath) => pop(projectId, stash, worktreePath),
    popLatestStash: onLatest('Pop', pop),
    applyLatestStash: onLatest('Apply', apply),
    createStash(projectId, given) {
      // Counted before the command to see whether an entry was added. Going from 2 to 3 reports 3
      // in total, while staying at 2 only says that the list was refreshed.
      const before = store.getGitStashes(projectId).length
      // Only for the toast. The command receives the message as it was given.
      const name = given.message?.trim() || 'WIP'
      return tell(
        projectId,
        options => store.createGitStash(projectId, { ...given, ...options }),
        'archive',
        {
          title: 'Stash failed',
          fallback: 'The stash could not be created.',
          worktreePath: given.worktreePath,
        },
        'Stashed changes',
        ({ length }) =>
          length > before
            ? `${name} · ${pluralizeCount(length, 'entry', 'entries')} in total.`
            : 'Stash list refreshed.',
        // The commit pane only lists stashes while there are no other changes. The toast therefore has a button that opens them.
        {
          actions: [
            {
              label: 'Manage stashes…',
              color: 'neutral',
              onClick: () => void store.openGitStashPalette(projectId, given.worktreePath ?? null),
            },
          ],
        },
      )
    },
    // Takes no worktree path, since the list is shared and dropping an entry changes no files.
    async dropStash(projectId, stash) {
      const isSure = await askConfirmation({
        title: 'Drop stash?',
        description: `This will permanently discard "${stash.message}" (${stash.shortSha}). This action cannot be undone.`,
        confirmLabel: 'Drop',
        confirmColor: 'error',
      })
      if (isSure !== true) return null
      return await tell(
        projectId,
        options => store.dropGitStash(projectId, stash.id, options),
        'trash-2',
        { title: 'Drop stash failed', fallback: 'The stash could not be dropped.', ref: stash.id },
        'Dropped stash',
        () => `"${labelOf(stash)}" was permanently discarded.`,
        { color: 'warning' },
      )
    },
  }
}
