/*
 * Turns an automation into menu entries that are plain data: an entry carries an action object,
 * and nothing here carries it out. An automation is first reduced to a summary with its manual
 * triggers, from which the groups of entries are built. The summary also tells which trigger entry
 * shows the shortcut. In an open automation the trigger is chosen from the nodes of the graph and
 * the selection instead.
 */
import type { Automation, AutomationGraph } from '@shared/automations/records.ts'
import { trimmedText } from '@shared/value-coercers.ts'
import type { MenuEntry, MenuGroups } from '@/model/app/menu-entry.ts'
import { isTriggerNode } from '@shared/automations/graph.ts'
import { automationNodeTypeIcons } from '@shared/automations/node-catalog.ts'

export interface AutomationMenuTrigger {
  nodeId: string
  label: string
  icon: string
}
export interface AutomationMenuSummary {
  automationId: string
  enabled: boolean
  name: string
  triggers: AutomationMenuTrigger[]
}
export type AutomationMenuAction =
  | {
      type: 'debugRuns' | 'delete' | 'duplicate' | 'open' | 'openInActiveTab' | 'rename'
      automationId: string
    }
  | { type: 'runTrigger'; automationId: string; triggerNodeId: string }
  | { type: 'setEnabled'; automationId: string; enabled: boolean }

/** Icons are stored as `collection:name`, but the class needs `i-collection-name`. */
export const nodeIconName = (icon: unknown, fallback: string): string =>
  `i-${(trimmedText(icon) || `lucide:${fallback}`).replace(':', '-')}`

export function toAutomationMenuSummary({ enabled, graph, id, name }: Automation): AutomationMenuSummary {
  // Other kinds of trigger get no entry for running. A trigger without a label takes the name of
  // the automation, and an icon stored as lucide:bell becomes i-lucide-bell.
  const triggers = graph.nodes
    .filter(({ type }) => type === 'manualTrigger')
    .map(({ data, id: nodeId }) => ({
      nodeId,
      label: trimmedText(data.label) || name,
      icon: nodeIconName(data.icon, automationNodeTypeIcons.manualTrigger),
    }))
  return { automationId: id, enabled, name, triggers }
}
/** The trigger that "run" starts; null if the choice isn't clear. */
export function soleManualTrigger({
  enabled,
  triggers,
}: AutomationMenuSummary): AutomationMenuTrigger | null {
  // A disabled automation gives null even with a single trigger.
  return enabled && triggers.length === 1 ? triggers[0]! : null
}
/** The trigger that the shortcut fires in an open automation. */
export function selectedOrSoleManualTrigger(
  { nodes }: Pick<AutomationGraph, 'nodes'>,
  selectedNodeId: string | null,
): string | null {
  const selected = nodes.find(({ id }) => id === selectedNodeId)
  // A selected trigger wins whatever its type, so a cron trigger can be fired this way. A selected
  // step that is no trigger is ignored, and the sole manual trigger is taken. Whether the
  // automation is enabled isn't checked here.
  if (selected && isTriggerNode(selected)) return selected.id
  const manual = nodes.filter(({ type }) => type === 'manualTrigger')
  return manual.length === 1 ? manual[0]!.id : null
}

type ActionType = AutomationMenuAction['type']
interface MenuOptions {
  /**
   * Works by type, so omitting runTrigger removes the entries of all triggers.
   */
  omit?: readonly ActionType[]
  labels?: Partial<Record<ActionType, string>>
  commands?: Partial<Record<ActionType, string>>
  /** The trigger whose entry shows the shortcut. By default the only manual trigger. */
  shortcutTriggerNodeId?: string | null
}
export function buildAutomationMenuItems(
  summary: AutomationMenuSummary,
  { commands = {}, labels = {}, omit = [], shortcutTriggerNodeId }: MenuOptions = {},
): MenuGroups<AutomationMenuAction> {
  const { automationId, enabled, triggers } = summary
  // Compares with undefined because null has its own meaning: no entry shows the shortcut. Using
  // ?? here would turn null into the default.
  const fired =
    shortcutTriggerNodeId === undefined ? soleManualTrigger(summary)?.nodeId : shortcutTriggerNodeId
  type Entry = MenuEntry<AutomationMenuAction>
  // The two excluded types need more in their action than the id: a trigger, or the new enabled
  // state. The two opening entries name no permission in needs; the others built here name
  // allowAutomationManagement.
  const entry = (
    type: Exclude<ActionType, 'runTrigger' | 'setEnabled'>,
    label: string,
    icon: string,
  ): Entry => ({
    label: labels[type] ?? label,
    icon: `i-lucide-${icon}`,
    command: commands[type],
    opensPane: type === 'open' || type === 'openInActiveTab',
    needs: type === 'open' || type === 'openInActiveTab' ? undefined : 'allowAutomationManagement',
    color: type === 'delete' ? 'error' : undefined,
    action: { type, automationId },
  })
  // The switch holds the state to be reached: for an enabled automation it reads Disable and sends
  // enabled: false. Trigger entries stay visible but disabled while the automation is off.
  const groups: Entry[][] = [
    [
      entry('open', 'Open', 'workflow'),
      entry('openInActiveTab', 'Open in this workspace', 'panels-top-left'),
    ],
    [
      ...triggers.map(({ icon, label, nodeId }): Entry => ({
        label,
        icon,
        needs: 'allowAutomationFire',
        disabled: !enabled,
        command: nodeId === fired ? commands.runTrigger : undefined,
        action: { type: 'runTrigger', automationId, triggerNodeId: nodeId },
      })),
      entry('debugRuns', 'Debug runs…', 'bug'),
    ],
    [
      {
        label: enabled ? 'Disable' : 'Enable',
        icon: enabled ? 'i-lucide-pause' : 'i-lucide-play',
        needs: 'allowAutomationManagement',
        action: { type: 'setEnabled', automationId, enabled: !enabled },
      },
      entry('rename', 'Rename…', 'pencil'),
      entry('duplicate', 'Duplicate', 'copy'),
    ],
    [entry('delete', 'Delete automation…', 'trash-2')],
  ]
  // Filters after building, then drops emptied groups: omitting delete removes the whole last
  // group. The ! relies on each entry above having an action, so an entry without one would break
  // here.
  return groups
    .map(group => group.filter(({ action }) => !omit.includes(action!.type)))
    .filter(({ length }) => length > 0)
}
