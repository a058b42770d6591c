import type { Project } from '@shared/contract/workspace.ts'
import { PULL_REQUEST_FILTERS, type PullRequestFilter } from '@shared/pull-requests/filters.ts'
import { computed, type ComputedRef } from 'vue'
import type { PullRequestProjectEntry } from '@/model/explorer/pull-request-tree.ts'
import { state } from '@/store/app/state.ts'
import { usePullRequests } from '@/store/pull-requests/pull-requests-area.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { orderedProjects } from '@/store/workspace/projects/ordered-projects.ts'

const byFilter = <T>(read: (filter: PullRequestFilter) => T) =>
  Object.fromEntries(PULL_REQUEST_FILTERS.map(filter => [filter, read(filter)])) as Record<
    PullRequestFilter,
    T
  >

export function usePullRequestEntries(): {
  projects: ComputedRef<Project[]>
  entries: ComputedRef<PullRequestProjectEntry[]>
} {
  const store = useVelmora()
  const pulls = usePullRequests()
  const projects = computed(() =>
    orderedProjects(store).filter(
      ({ id }) =>
        (!store.activeSpace.value || id === store.activeSpace.value) &&
        // Leave out projects without a repository, whose snapshot is null.
        state.git.repoSnapshots[id] !== null,
    ),
  )
  return {
    projects,
    entries: computed(() =>
      projects.value.map(project => {
        const { id } = project
        const lists = byFilter(filter => pulls.getPullRequests(id, filter) ?? undefined)
        return {
          project,
          repo: pulls.getForgeRepo(id),
          repoError: pulls.getForgeRepoError(id),
          availability: pulls.getPullRequestAvailability(id),
          listAvailability: byFilter(filter => pulls.getPullRequestListAvailability(id, filter)),
          lists: Object.fromEntries(Object.entries(lists).filter(([, list]) => list)),
        }
      }),
    ),
  }
}
