import { isSameForge } from '@shared/forge-refs.ts'
import type { ForgeAccount } from '@shared/pull-requests/forge-accounts.ts'
import type { PullRequestFilter } from '@shared/pull-requests/filters.ts'
import { watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { projectScopedKey } from '@/model/app/keys.ts'
import { forgetForgePullRequests } from './forget.ts'
import type { ForgeRepoOperations } from './pull-request-operations.ts'
import type { PullRequestReads } from './reads.ts'

/**
 * By forge, a text that identifies its account. It changes with the account or if the token becomes invalid, because other pull
 * requests are then visible.
 */
const scopesOf = (accounts: readonly ForgeAccount[]) =>
  new Map(
    accounts.map(account => {
      const { error, forge, instance, login, source } = account
      const scope = JSON.stringify([login?.toLowerCase() ?? '', source, error ?? ''])
      return [`${forge}:${instance}`, { origin: { forge, instance }, scope }]
    }),
  )

/** When the account of a forge changes, its pull requests are loaded again. When the account is removed, they are dropped. */
export function followForgeAccounts(
  state: AppState,
  store: Pick<PullRequestReads, 'loadPullRequests'> & Pick<ForgeRepoOperations, 'resolveForgeRepo'>,
): void {
  /**
   * A self-hosted forge is only recognised with an account. After a change, the forge of some projects must be determined again.
   */
  async function findRepositoriesAnew(projectIds: readonly string[]): Promise<void> {
    for (const id of projectIds) await store.resolveForgeRepo(id)
  }
  watch(
    () => state.forgeAccounts.list,
    (list, listBefore) => {
      if (!list || !listBefore) return
      const [now, before] = [scopesOf(list), scopesOf(listBefore)]
      for (const [key, { origin }] of before) if (!now.has(key)) forgetForgePullRequests(state, origin)
      const changed = [...new Map([...before, ...now])].filter(
        ([key]) => now.get(key)?.scope !== before.get(key)?.scope,
      )
      const { forgeRepoByProjectId, listsByKey } = state.pullRequests
      const isNew = [...now.keys()].some(key => !before.has(key))
      const gone = [...before].flatMap(([key, { origin }]) => (now.has(key) ? [] : [origin]))
      const uncertain = state.data.projects.filter(({ id }) => {
        const repo = forgeRepoByProjectId[id]
        return repo ? gone.some(origin => isSameForge(origin, repo)) : isNew && repo === null
      })
      void findRepositoriesAnew(uncertain.map(({ id }) => id))
      for (const { id } of state.data.projects) {
        const repo = forgeRepoByProjectId[id]
        if (!repo || !changed.some(([, { origin }]) => isSameForge(origin, repo))) continue
        const prefix = projectScopedKey(id, '')
        for (const key of Object.keys(listsByKey))
          if (key.startsWith(prefix))
            void store.loadPullRequests(id, key.slice(prefix.length) as PullRequestFilter)
      }
    },
    { flush: 'sync' },
  )
}
