import type { AiThreadActivity } from '@shared/ai/thread-summary.ts'
import type { ActivityItem } from '@shared/contract/app.ts'
import type { DisplayStatus } from '@shared/contract/terminals.ts'
import { aggregateScriptStatus } from '../terminals/script-status.ts'
import type { ExplorerTreeNode } from './tree-nodes.ts'

/** The node's id is the runtime key of the item. */
export interface ActivityItemNode extends ExplorerTreeNode {
  kind: 'item'
  item: ActivityItem
  status: DisplayStatus
  aiActivity: AiThreadActivity | null
  projectName: string | null
  isShown: boolean
  /** The environment in which the item runs; null for the project's own folder. */
  envId: string | null
}
export interface ActivityGroupNode extends ExplorerTreeNode {
  kind: 'group'
  status: DisplayStatus
  children: readonly ActivityItemNode[]
}
export type ActivityTreeNode = ActivityGroupNode | ActivityItemNode

interface Source {
  items: readonly ActivityItem[]
  labelOf: (item: ActivityItem) => string
  /** The current status, which may be newer than that in the list. */
  statusOf: (item: ActivityItem) => DisplayStatus
  attentionOf: (item: ActivityItem) => AiThreadActivity | null
  projectNameOf: (item: ActivityItem) => string | null
  isShown: (item: ActivityItem) => boolean
}

const GROUPS = [
  { id: 'terminals', label: 'Terminals', kinds: ['script', 'shell', 'customScript'] },
  { id: 'ai', label: 'AI', kinds: ['aiThread'] },
  { id: 'automations', label: 'Automations', kinds: ['automation'] },
] as const satisfies { id: string; label: string; kinds: ActivityItem['kind'][] }[]

const RANKS: readonly DisplayStatus[] = ['running', 'failed', 'succeeded', 'stopped', 'idle']

/** Items that need input first, then by status, then those without a pane. */
function compareItems(one: ActivityItemNode, other: ActivityItemNode): number {
  return (
    Number(!one.aiActivity) - Number(!other.aiActivity) ||
    RANKS.indexOf(one.status) - RANKS.indexOf(other.status) ||
    Number(one.isShown) - Number(other.isShown) ||
    one.label.localeCompare(other.label) ||
    one.id.localeCompare(other.id)
  )
}

export function buildActivityTreeNodes(source: Source): ActivityGroupNode[] {
  return GROUPS.flatMap(({ id, label, kinds }): ActivityGroupNode[] => {
    const children = source.items
      .filter(({ kind }) => (kinds as readonly string[]).includes(kind))
      .map((item): ActivityItemNode => {
        const { key } = item
        const environment = key.indexOf('@env:')
        return {
          id: key,
          kind: 'item',
          label: source.labelOf(item),
          item,
          status: source.statusOf(item),
          aiActivity: source.attentionOf(item),
          projectName: source.projectNameOf(item),
          isShown: source.isShown(item),
          envId: environment < 0 ? null : key.slice(environment + '@env:'.length),
        }
      })
    if (!children.length) return []
    return [
      {
        id: `activity-group:${id}`,
        kind: 'group',
        label,
        status: aggregateScriptStatus(children.map(({ status }) => status)),
        defaultExpanded: true,
        ui: { captionBand: 'top', rowHeight: 'group' },
        children: children.toSorted(compareItems),
      },
    ]
  })
}

const COMMAND_LENGTH = 60
/** Name of an item in the confirmation for stopping several. A terminal's command says more than its label. */
export function nameActivity({ command, label }: ActivityItem): string {
  const line = (command ?? label).trim().replace(/\s+/g, ' ')
  return line.length > COMMAND_LENGTH ? `${line.slice(0, COMMAND_LENGTH - 1)}…` : line
}

/** Whether stopping the item would interrupt work. Its current status may be newer than the item. */
export function interruptsWork({ item, status }: Pick<ActivityItemNode, 'item' | 'status'>): boolean {
  return status === 'running' || (item.live && item.displayStatus !== 'running')
}
