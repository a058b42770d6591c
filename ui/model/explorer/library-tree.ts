/*
 * Builds the library tree in two steps. buildLibraryGroups collects the number of screenshots and
 * the artifact overview for each project, and buildLibraryTree turns each group into a project row
 * with its lists and recent artifacts below. Each row carries its group, so the project and its
 * counts can be reached from any of them.
 */
import type { LibraryItem, Project } from '@shared/contract/workspace.ts'
import type { LibraryOverviewGroup, RecentArtifact } from '@shared/library/artifact-records.ts'
import { artifactTypes } from '../library/artifact-types.ts'
import { type ExplorerTreeNode, INNER_CAPTION, PROJECT_CAPTION, unwrapSingleTreeRoot } from './tree-nodes.ts'

export interface LibraryGroup {
  /**
   * Null in the group for items that belong to no project.
   */
  project: Project | null
  label: string
  screenshotsCount: number
  /**
   * Undefined if the overview has no entry for the project.
   */
  artifacts: LibraryOverviewGroup | undefined
}
interface LibraryNodeBase extends ExplorerTreeNode {
  group: LibraryGroup
  children?: readonly LibraryTreeNode[]
}
export type LibraryTreeNode =
  | (LibraryNodeBase & { kind: 'project' | 'recentHeading' })
  /** Opens the list of one type: "screenshot" or a type of artifact. */
  | (LibraryNodeBase & { kind: 'list'; type: string; icon: string; count: number })
  | (LibraryNodeBase & { kind: 'recentArtifact'; artifact: RecentArtifact })

/** Groups library items by project. Those without a project come last, and only if all projects are shown. */
export function buildLibraryGroups(
  projects: readonly Project[],
  items: readonly LibraryItem[],
  overview: readonly LibraryOverviewGroup[],
  { isSpace }: { isSpace: boolean },
): LibraryGroup[] {
  const counts = new Map<string | null, number>()
  // The default turns a missing projectId into null, so missing and null ids are counted under the
  // same key, the one that the group without a project looks up.
  for (const { projectId = null, type } of items)
    if (type === 'screenshot') counts.set(projectId, (counts.get(projectId) ?? 0) + 1)
  const groupOf = (project: Project | null): LibraryGroup => {
    const id = project?.id ?? null
    return {
      project,
      label: project?.name ?? 'No project',
      screenshotsCount: counts.get(id) ?? 0,
      artifacts: overview.find(({ projectId }) => projectId === id),
    }
  }
  const free = groupOf(null)
  const groups = projects.map(groupOf)
  // The group without a project needs at least one screenshot or an entry in the overview; the
  // entry suffices whatever its counts are.
  return !isSpace && (free.screenshotsCount || free.artifacts) ? [...groups, free] : groups
}

function buildLibraryProjectChildren(group: LibraryGroup): LibraryTreeNode[] {
  const projectId = group.project?.id ?? null
  // Rows of project p start with library:p, those without a project with library:none. Recent
  // artifacts don't use the prefix, as their ids are built from the artifact's own id.
  const prefix = `library:${projectId ?? 'none'}`
  const base = { group, projectId }
  const { countsByKind = {}, recent = [] } = group.artifacts ?? {}
  // The Screenshots row is there even with a count of 0. Artifact lists follow the order of
  // artifactTypes and appear only if their count isn't 0. The heading "Recent" is a sibling of the
  // artifacts below it, not their parent, and is left out if there are none.
  return [
    {
      ...base,
      id: `${prefix}:screenshots`,
      kind: 'list',
      type: 'screenshot',
      label: 'Screenshots',
      icon: 'i-lucide-images',
      count: group.screenshotsCount,
    },
    ...artifactTypes
      .filter(({ id }) => countsByKind[id])
      .map(({ icon, id, pluralLabel }): LibraryTreeNode => ({
        ...base,
        id: `${prefix}:artifact:${id}`,
        kind: 'list',
        type: id,
        label: pluralLabel,
        icon,
        count: countsByKind[id]!,
      })),
    ...(recent.length
      ? [
          {
            ...base,
            id: `${prefix}:recent-heading`,
            kind: 'recentHeading' as const,
            label: 'Recent',
            ui: INNER_CAPTION,
          },
        ]
      : []),
    ...recent.map((artifact): LibraryTreeNode => ({
      ...base,
      id: `library:artifact:${artifact.id}`,
      kind: 'recentArtifact',
      label: artifact.title,
      artifact,
    })),
  ]
}

export function buildLibraryTree(
  groups: readonly LibraryGroup[],
  { isSpace }: { isSpace: boolean },
): readonly LibraryTreeNode[] {
  // The prefix library-project keeps the ids of these rows apart from those of their children,
  // which start with "library:".
  const nodes = groups.map((group): LibraryTreeNode => ({
    id: `library-project:${group.project?.id ?? 'none'}`,
    kind: 'project',
    label: group.label,
    group,
    projectId: group.project?.id ?? null,
    defaultExpanded: true,
    ui: PROJECT_CAPTION,
    children: buildLibraryProjectChildren(group),
  }))
  // The condition names rows of real projects as the ones that may be unwrapped in a space.
  return isSpace ? unwrapSingleTreeRoot(nodes, ({ group }) => group.project !== null) : nodes
}
