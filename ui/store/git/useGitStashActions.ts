import { pluralizeCount } from '@shared/count-text.ts'
import type { GitStash } from '@shared/contract/git.ts'
import type { Toast } from '@/platform/toast-queue.ts'
import { askConfirmation } from '../app/confirmation.ts'
import { useVelmora } from '../useVelmora.ts'
import { addAgentAtWork } from './agent-at-work.ts'
import { useGitOutcomeToasts } from './git-action-outcome.ts'
import type { GitActionOptions } from './git-mutations.ts'

type Stashes = Promise<GitStash[] | null>
type OneStash = (projectId: string, stash: GitStash) => Stashes

/** Changes that are put aside, and brought back. */
export interface GitStashActions {
  createStash: (
    projectId: string,
    options: Pick<GitActionOptions, 'onDone'> & { message?: string; includeUntracked?: boolean },
  ) => Stashes
  applyStash: OneStash
  popStash: OneStash
  /** Asks first: what was in it is gone for good. */
  dropStash: OneStash
  popLatestStash: (projectId: string) => Stashes
  applyLatestStash: (projectId: string) => Stashes
}

export function useGitStashActions(): GitStashActions {
  const store = useVelmora()
  const toasts = useGitOutcomeToasts()
  const labelOf = ({ message, shortSha, id }: GitStash) => message.trim() || shortSha || id

  async function tell(
    projectId: string,
    run: (options: GitActionOptions) => Stashes,
    icon: string,
    failure: { title: string; fallback: string; ref?: string; turnIn?: null },
    title: string,
    describe: (list: GitStash[]) => string,
    color: Toast['color'] = 'success',
  ): Stashes {
    const list = await toasts.attempt(run, { ...failure, icon, projectId })
    if (list) toasts.tell(color, icon, title, describe(list))
    return list
  }
  const apply = (projectId: string, stash: GitStash, turn: { turnIn?: null } = {}) =>
    tell(
      projectId,
      options => store.applyGitStash(projectId, stash.id, options),
      'download',
      { title: 'Apply stash failed', fallback: 'The stash could not be applied.', ref: stash.id, ...turn },
      'Applied stash',
      () => addAgentAtWork(projectId, `"${labelOf(stash)}" applied. The stash entry is still saved.`),
    )
  const pop = (projectId: string, stash: GitStash, turn: { turnIn?: null } = {}) =>
    tell(
      projectId,
      options => store.popGitStash(projectId, stash.id, options),
      'archive-restore',
      { title: 'Pop stash failed', fallback: 'The stash could not be popped.', ref: stash.id, ...turn },
      'Popped stash',
      () => addAgentAtWork(projectId, `"${labelOf(stash)}" applied and removed from the stash list.`),
    )
  const onLatest = (verb: 'pop' | 'apply', run: typeof pop) => (projectId: string) =>
    toasts.inTurn(projectId, { title: `Could not ${verb} the latest stash`, icon: 'archive' }, async () => {
      const [latest] = await store.refreshGitStashes(projectId)
      if (latest) return await run(projectId, latest, { turnIn: null })
      const name = store.getProjectById(projectId)?.name ?? 'project'
      toasts.tell('info', 'archive', 'No stashes', `There is nothing to ${verb} on ${name}.`)
      return null
    })

  return {
    applyStash: (projectId, stash) => apply(projectId, stash),
    popStash: (projectId, stash) => pop(projectId, stash),
    popLatestStash: onLatest('pop', pop),
    applyLatestStash: onLatest('apply', apply),
    createStash(projectId, given) {
      const before = store.getGitStashes(projectId).length
      const name = given.message?.trim() || 'WIP'
      return tell(
        projectId,
        options => store.createGitStash(projectId, { ...given, ...options }),
        'archive',
        { title: 'Stash failed', fallback: 'The stash could not be created.' },
        'Stashed changes',
        ({ length }) =>
          length > before
            ? `${name} · ${pluralizeCount(length, 'entry', 'entries')} in total.`
            : 'Stash list refreshed.',
      )
    },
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
        'warning',
      )
    },
  }
}
