import { forgeDisplayName } from '@shared/forge-refs.ts'
import type { ForgeOrigin } from '@shared/pull-requests/forge-accounts.ts'
import { computed, type ComputedRef, type MaybeRefOrGetter, toValue, watch } from 'vue'
import { state } from '../app/state.ts'
import { usePullRequests } from '../pull-requests/pull-requests-area.ts'

const AT_ONCE = 4

export async function resolveForgeRepos(): Promise<void> {
  const { getForgeRepo, resolveForgeRepo } = usePullRequests()
  const unknown = state.data.projects.filter(({ id }) => getForgeRepo(id) === undefined)
  const next = async () => {
    for (let project = unknown.pop(); project; project = unknown.pop()) await resolveForgeRepo(project.id)
  }
  await Promise.all(Array.from({ length: AT_ONCE }, next))
}

type ProjectId = MaybeRefOrGetter<string | null | undefined>
const findRepo = (projectId: ProjectId) =>
  state.pullRequests.forgeRepoByProjectId[toValue(projectId) ?? ''] ?? null

/** The forge of the project's repository, which is looked up first if it isn't known. Null until then and without a forge. */
export function useProjectForgeOrigin(projectId: ProjectId): ComputedRef<ForgeOrigin | null> {
  const { getForgeRepo, resolveForgeRepo } = usePullRequests()
  const findUnknown = () => {
    const id = toValue(projectId)
    return state.ready && id && getForgeRepo(id) === undefined ? id : null
  }
  watch(findUnknown, id => id && void resolveForgeRepo(id), { immediate: true })
  return computed(() => {
    const repo = findRepo(projectId)
    return repo && { forge: repo.forge, instance: repo.instance }
  })
}
/** Names the forge of a project for which a visible component uses `useProjectForgeOrigin`. */
export function projectForgeLabel(projectId: ProjectId): string {
  return forgeDisplayName(findRepo(projectId))
}
