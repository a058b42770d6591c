import type { AiThreadActivity } from '@shared/ai/thread-summary.ts'
import type { ActivityItem } from '@shared/contract/app.ts'
import type { DisplayStatus } from '@shared/contract/terminals.ts'
import { aggregateScriptStatus } from '../terminals/script-status.ts'
import type { ExplorerTreeNode } from './tree-nodes.ts'

/** Its id is the runtime key of what runs. */
export interface ActivityItemNode extends ExplorerTreeNode {
  kind: 'item'
  item: ActivityItem
  status: DisplayStatus
  /** What a thread wants of the person. */
  aiActivity: AiThreadActivity | null
  projectName: string | null
  /** Whether a pane shows it. */
  isShown: boolean
  /** The environment in which it runs, unless it is this machine. */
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
  /** What is known now, which may be newer than the list. */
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

/** What calls for attention first, and of that what no pane shows. */
function compareItems(one: ActivityItemNode, other: ActivityItemNode): number {
  return (
    Number(!one.aiActivity) - Number(!other.aiActivity) ||
    RANKS.indexOf(one.status) - RANKS.indexOf(other.status) ||
    Number(one.isShown) - Number(other.isShown) ||
    one.label.localeCompare(other.label) ||
    one.id.localeCompare(other.id)
  )
}

/** What the activity panel lists. */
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
/** In a question about several: what a terminal runs says more than its name. */
export function nameActivity({ command, label }: ActivityItem): string {
  const line = (command ?? label).trim().replace(/\s+/g, ' ')
  return line.length > COMMAND_LENGTH ? `${line.slice(0, COMMAND_LENGTH - 1)}…` : line
}

/** Whether stopping it would interrupt work, by what is known now. */
export function interruptsWork({ item, status }: Pick<ActivityItemNode, 'item' | 'status'>): boolean {
  return status === 'running' || (item.live && item.displayStatus !== 'running')
}
