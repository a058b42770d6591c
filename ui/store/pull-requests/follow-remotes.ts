/*
 * Watches the remotes of projects whose forge lookup ended with null, and repeats the lookup when
 * a new remote appears.
 */
import { watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import type { ForgeRepoOperations } from './pull-request-operations.ts'

/** When a repository gets its first remote, determines the project's forge again. */
export function followNewRemotes(
  { git, pullRequests }: AppState,
  { resolveForgeRepo }: Pick<ForgeRepoOperations, 'resolveForgeRepo'>,
): void {
  const { forgeRepoByProjectId } = pullRequests
  const remotesOf = (projectId: string) =>
    new Set(git.repoSnapshots[projectId]?.branches?.flatMap(({ remote }) => remote ?? []))
  watch(
    () => {
      const ids = Object.keys(forgeRepoByProjectId).filter(id => forgeRepoByProjectId[id] === null)
      // As text, equal contents compare as equal, so the callback only runs after a real change.
      return JSON.stringify(ids.map(id => [id, ...remotesOf(id)]))
    },
    (now, before) => {
      // A project that wasn't in the earlier text counts as having no new remotes; otherwise a
      // lookup that ends with null would trigger the next.
      const known = new Map((JSON.parse(before) as string[][]).map(([id, ...remotes]) => [id, remotes]))
      for (const [id, ...remotes] of JSON.parse(now) as string[][])
        if (remotes.some(remote => !(known.get(id) ?? remotes).includes(remote))) void resolveForgeRepo(id!)
    },
  )
}
