import type { ActivityItem } from '@shared/contract/app.ts'
import type { DisplayStatus } from '@shared/contract/terminals.ts'
import { aggregateScriptStatus } from '../terminals/script-status.ts'
import { closedKey } from './scripts-tree.ts'

export interface ActivityItemRow {
  /** The runtime key of what runs. */
  id: string
  kind: 'item'
  depth: 1
  label: string
  item: ActivityItem
  status: DisplayStatus
  projectName: string | null
  /** Whether a pane shows it. */
  isShown: boolean
  /** The environment in which it runs, unless it is this machine. */
  envId: string | null
}
export interface ActivityGroupRow {
  id: string
  kind: 'group'
  depth: 0
  label: string
  count: number
  status: DisplayStatus
  expanded: boolean
}
export type ActivityRow = ActivityGroupRow | ActivityItemRow

interface Source {
  items: readonly ActivityItem[]
  closedIds: readonly string[]
  labelOf: (item: ActivityItem) => string
  /** What is known now, which may be newer than the list. */
  statusOf: (item: ActivityItem) => DisplayStatus
  projectNameOf: (item: ActivityItem) => string | null
  isShown: (key: string) => boolean
}

const GROUPS = [
  { id: 'terminals', label: 'Terminals', kinds: ['script', 'shell', 'customScript'] },
  { id: 'ai', label: 'AI', kinds: ['aiThread'] },
  { id: 'automations', label: 'Automations', kinds: ['automation'] },
] as const satisfies { id: string; label: string; kinds: ActivityItem['kind'][] }[]

const RANKS: readonly DisplayStatus[] = ['running', 'failed', 'succeeded', 'stopped', 'idle']

/** What calls for attention first, and of that what no pane shows. */
function compareRows(one: ActivityItemRow, other: ActivityItemRow): number {
  return (
    RANKS.indexOf(one.status) - RANKS.indexOf(other.status) ||
    Number(one.isShown) - Number(other.isShown) ||
    one.label.localeCompare(other.label) ||
    one.id.localeCompare(other.id)
  )
}

/** The rows of the activity panel from top to bottom, without those inside closed groups. */
export function buildActivityRows(source: Source): ActivityRow[] {
  return GROUPS.flatMap(({ id, label, kinds }): ActivityRow[] => {
    const rows = source.items
      .filter(({ kind }) => (kinds as readonly string[]).includes(kind))
      .map((item): ActivityItemRow => {
        const { key } = item
        const environment = key.indexOf('@env:')
        return {
          id: key,
          kind: 'item',
          depth: 1,
          label: source.labelOf(item),
          item,
          status: source.statusOf(item),
          projectName: source.projectNameOf(item),
          isShown: source.isShown(key),
          envId: environment < 0 ? null : key.slice(environment + '@env:'.length),
        }
      })
    if (!rows.length) return []
    const groupId = `activity-group:${id}`
    const expanded = !source.closedIds.includes(closedKey(groupId))
    const status = aggregateScriptStatus(rows.map(row => row.status))
    const group = {
      id: groupId,
      kind: 'group',
      depth: 0,
      label,
      count: rows.length,
      status,
      expanded,
    } as const
    return [group, ...(expanded ? rows.toSorted(compareRows) : [])]
  })
}

/** Whether stopping it would interrupt work, by what is known now. */
export function interruptsWork({ item, status }: Pick<ActivityItemRow, 'item' | 'status'>): boolean {
  return status === 'running' || (item.live && item.displayStatus !== 'running')
}
