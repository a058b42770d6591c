import type { GitStash } from '@shared/contract/git.ts'
import { type Toast, useToastQueue } from '@/platform/toast-queue.ts'
import { askConfirmation } from '../app/confirmation.ts'
import { useVelmora } from '../useVelmora.ts'

type Stashes = Promise<GitStash[] | null>
type OneStash = (projectId: string, stash: GitStash) => Stashes

/** Changes that are put aside, and brought back. */
export interface GitStashActions {
  createStash: (projectId: string, options: { message?: string; includeUntracked?: boolean }) => Stashes
  applyStash: OneStash
  popStash: OneStash
  /** Asks first: what was in it is gone for good. */
  dropStash: OneStash
  popLatestStash: (projectId: string) => Stashes
}

export function useGitStashActions(): GitStashActions {
  const store = useVelmora()
  const toasts = useToastQueue()
  const labelOf = ({ message, shortSha, id }: GitStash) => message.trim() || shortSha || id

  async function tell(
    stashes: Stashes,
    icon: string,
    title: string,
    describe: (list: GitStash[]) => string,
    color: Toast['color'] = 'success',
  ): Stashes {
    const list = await stashes
    if (list) toasts.add({ color, icon: `i-lucide-${icon}`, title, description: describe(list) })
    return list
  }
  const popStash: OneStash = (projectId, stash) =>
    tell(
      store.popGitStash(projectId, stash.id),
      'archive-restore',
      'Popped stash',
      () => `"${labelOf(stash)}" applied and removed from the stash list.`,
    )
  return {
    popStash,
    createStash: (projectId, options) =>
      tell(
        store.createGitStash(projectId, options),
        'archive',
        'Stashed changes',
        ({ length }) =>
          `${options.message?.trim() || 'WIP'} · ${length} ${length === 1 ? 'entry' : 'entries'} in total.`,
      ),
    applyStash: (projectId, stash) =>
      tell(
        store.applyGitStash(projectId, stash.id),
        'download',
        'Applied stash',
        () => `"${labelOf(stash)}" applied. The stash entry is still saved.`,
      ),
    async dropStash(projectId, stash) {
      const isSure = await askConfirmation({
        title: 'Drop stash?',
        description: `This will permanently discard "${stash.message}" (${stash.shortSha}). This action cannot be undone.`,
        confirmLabel: 'Drop',
        confirmColor: 'error',
      })
      if (isSure !== true) return null
      const describe = () => `"${labelOf(stash)}" was permanently discarded.`
      return await tell(
        store.dropGitStash(projectId, stash.id),
        'trash-2',
        'Dropped stash',
        describe,
        'warning',
      )
    },
    async popLatestStash(projectId) {
      const [latest] = await store.refreshGitStashes(projectId)
      if (latest) return await popStash(projectId, latest)
      const name = store.getProjectById(projectId)?.name ?? 'project'
      toasts.add({
        color: 'info',
        icon: 'i-lucide-archive',
        title: 'No stashes',
        description: `There is nothing to pop on ${name}.`,
      })
      return null
    },
  }
}
