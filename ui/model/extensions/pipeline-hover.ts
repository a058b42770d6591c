/*
 * Builds the entries of a pipeline hover card as one flat list in display order. Rows that need
 * attention are cut to a limit and then grouped by project. If the channel's total exceeds that
 * limit, a heading and the busiest providers follow. Whatever doesn't fit is returned as a number.
 */
import type { PipelineChannelSummary, PipelineRow } from '@shared/extensions/pipelines.ts'

type Provider = PipelineChannelSummary['providers'][number]
export type PipelineHoverEntry = { key: string } & (
  | { kind: 'project'; projectId: string | null; label: string }
  | { kind: 'target'; row: PipelineRow }
  | { kind: 'providers' }
  | { kind: 'provider'; provider: Provider }
)
type NameOf = (projectId: string) => string | undefined

const MAX_ROWS = 8
const MAX_PROVIDERS = 6

export function pipelineProjectLabel(projectId: string | null, nameOf: NameOf): string {
  return projectId === null ? 'No project' : (nameOf(projectId) ?? 'Unknown project')
}
/** Groups the rows by project, the active one first. A single project gets no heading. */
function groupPipelineAttentionRows(
  rows: readonly PipelineRow[],
  activeProjectId: string | null,
  nameOf: NameOf,
): PipelineHoverEntry[] {
  // The active project comes first, then other projects, and rows without a project come last.
  const rank = (projectId: string | null) => (projectId === null ? 2 : projectId === activeProjectId ? 0 : 1)
  // The set keeps the order of first appearance and sorting is stable, so projects of equal rank
  // stay in the order of the rows. Null counts as a project here: rows of one project plus rows
  // without any get two headings.
  const projects = [...new Set(rows.map(row => row.projectId))].toSorted((a, b) => rank(a) - rank(b))
  return projects.flatMap((projectId): PipelineHoverEntry[] => [
    ...(projects.length > 1
      ? [
          {
            key: `project:${projectId ?? ''}`,
            kind: 'project' as const,
            projectId,
            label: pipelineProjectLabel(projectId, nameOf),
          },
        ]
      : []),
    ...rows
      .filter(row => row.projectId === projectId)
      .map(row => ({ key: `target:${row.key}`, kind: 'target' as const, row })),
  ])
}

/** The content of the button's hover card: runs that need attention and, if there are many more, a summary by provider. */
export function buildPipelineHoverModel(
  { attention, counts, providers }: PipelineChannelSummary,
  activeProjectId: string | null,
  nameOf: NameOf,
): { entries: PipelineHoverEntry[]; more: number; moreProviders: number } {
  // Cutting before grouping means that headings don't count: 8 rows from 3 projects make 11
  // entries.
  const listed = attention.slice(0, MAX_ROWS)
  const entries = groupPipelineAttentionRows(listed, activeProjectId, nameOf)
  // Measured against the total and not against `attention`, so 20 in total with 3 listed gives 17.
  // The lower bound of 0 covers a total smaller than the list.
  const more = Math.max(0, counts.total - listed.length)
  if (counts.total <= MAX_ROWS) return { entries, more, moreProviders: 0 }
  const busy = (one: Provider) => one.counts.running + one.counts.failed
  // Sorts by running plus failed, and by total where those are equal. `toSorted` returns a copy,
  // so the summary keeps its order.
  const sorted = providers.toSorted((a, b) => busy(b) - busy(a) || b.counts.total - a.counts.total)
  const shown = sorted.slice(0, MAX_PROVIDERS)
  return {
    entries: [
      ...entries,
      ...(shown.length ? [{ key: 'providers', kind: 'providers' as const }] : []),
      ...shown.map(provider => ({
        key: `provider:${provider.key}`,
        kind: 'provider' as const,
        provider,
      })),
    ],
    more,
    moreProviders: sorted.length - shown.length,
  }
}
