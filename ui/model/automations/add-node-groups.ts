import {
  AUTOMATION_TRIGGER_TYPES,
  type AutomationNodeType,
  automationNodeTypeDescriptions,
  automationNodeTypeIcons,
  automationNodeTypeLabels,
  isTaskNodeType,
  TASK_NODE_TYPES,
} from '@shared/automations/node-catalog.ts'

const GROUPS: readonly (readonly [string, string, readonly AutomationNodeType[]])[] = [
  ['triggers', 'Triggers', AUTOMATION_TRIGGER_TYPES.filter(type => !isTaskNodeType(type))],
  ['actions-scripts', 'Scripts', ['runScriptAction', 'restartScriptAction', 'stopScriptAction']],
  [
    'actions-ai',
    'AI',
    [
      'runAiPromptAction',
      'runAiStructuredOutputAction',
      'waitForAiSessionAction',
      'continueAiThreadAction',
      'stopAiSessionAction',
    ],
  ],
  ['actions-control', 'Control & variables', ['setVariableAction', 'branchAction', 'forEachAction']],
  ['actions-storage', 'Storage', ['userDatabaseAction', 'kvStorageAction']],
  ['actions-network', 'Network', ['httpRequestAction', 'graphqlRequestAction']],
  [
    'actions-context',
    'Context gathering',
    [
      'readGitDiffAction',
      'readShellOutputAction',
      'readScriptOutputAction',
      'readFileAction',
      'writeFileAction',
    ],
  ],
  [
    'actions-system',
    'System',
    [
      'sendNotificationAction',
      'openAction',
      'runShellCommandAction',
      'gitOperationAction',
      'runCommandPaletteCommandAction',
    ],
  ],
  ['tasks', 'Tasks', TASK_NODE_TYPES],
]

export interface AddNodeItem {
  id: string
  nodeType: AutomationNodeType
  label: string
  description: string
  icon: string
}
export interface AddNodeGroup {
  id: string
  label: string
  items: AddNodeItem[]
}
/** The nodes that can be added, by kind; after a connection only what can follow one. */
export function listAddNodeGroups(actionsOnly: boolean): AddNodeGroup[] {
  const isShown = (type: AutomationNodeType) => !(actionsOnly && type.endsWith('Trigger'))
  return GROUPS.map(([id, label, types]) => ({
    id,
    label,
    items: types.filter(isShown).map(nodeType => ({
      id: `automation-node:${nodeType}`,
      nodeType,
      label: automationNodeTypeLabels[nodeType],
      description: automationNodeTypeDescriptions[nodeType],
      icon: `i-lucide-${automationNodeTypeIcons[nodeType]}`,
    })),
  })).filter(({ items }) => items.length)
}
