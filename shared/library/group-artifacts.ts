/*
 * Builds the groups of a library overview in two passes: the first counts all artifacts by type,
 * the second fills each group's short list of recent ones. The limit affects only that list.
 */
import type { LibraryArtifactSummary, LibraryOverviewGroup, RecentArtifact } from './artifact-records.ts'

const MAX_RECENT = 20

/** Groups artifacts by project, newest first. Those of unknown projects are grouped under null. */
export function groupLibraryArtifacts(
  artifacts: readonly LibraryArtifactSummary[],
  projectIds: ReadonlySet<string>,
  recentLimit: number,
): LibraryOverviewGroup[] {
  // NaN and negative limits become 0, 2.5 becomes 3, and 50 is cut to 20.
  const limit = Math.min(MAX_RECENT, Math.max(0, Math.round(recentLimit) || 0))
  const groups = new Map<string | null, LibraryOverviewGroup>()
  const found: RecentArtifact[] = artifacts.map(({ id, projectId, title, type, updatedAtMs }) => ({
    id,
    type,
    title,
    updatedAtMs,
    projectId: projectId !== null && projectIds.has(projectId) ? projectId : null,
  }))
  // Groups are returned in the order in which their first artifact appears in the input.
  for (const { projectId, type } of found) {
    const group = groups.get(projectId) ?? { projectId, countsByKind: {}, recent: [] }
    groups.set(projectId, group)
    group.countsByKind[type] = (group.countsByKind[type] ?? 0) + 1
  }
  // Equal times are ordered by id, so the result doesn't depend on the input's order.
  const newestFirst = found.toSorted(
    (one, other) => other.updatedAtMs - one.updatedAtMs || other.id.localeCompare(one.id),
  )
  for (const artifact of newestFirst) {
    const { recent } = groups.get(artifact.projectId)!
    if (recent.length < limit) recent.push(artifact)
  }
  return [...groups.values()]
}
