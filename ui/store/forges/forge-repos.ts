import { forgeDisplayName } from '@shared/forge-refs.ts'
import type { ForgeOrigin } from '@shared/pull-requests/forge-accounts.ts'
import { computed, type ComputedRef, type MaybeRefOrGetter, toValue } from 'vue'
import { state } from '../app/state.ts'
import { usePullRequests } from '../pull-requests/pull-requests-area.ts'

const AT_ONCE = 4

/** Finds out which forges the projects are on that nobody has looked at yet. */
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

/** The forge that a project is on; null when it has none, or that isn't known yet. */
export function useProjectForgeOrigin(projectId: ProjectId): ComputedRef<ForgeOrigin | null> {
  return computed(() => {
    const repo = findRepo(projectId)
    return repo && { forge: repo.forge, instance: repo.instance }
  })
}
/** What people call the forge that a project is on. */
export function projectForgeLabel(projectId: ProjectId): string {
  return forgeDisplayName(findRepo(projectId))
}
