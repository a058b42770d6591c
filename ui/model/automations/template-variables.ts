import { isValidVariableName } from '@shared/automation-templates.ts'
import type { AutomationNodeType } from '@shared/automations/node-catalog.ts'
import type { AutomationNode } from '@shared/automations/records.ts'

export interface TemplateVariable {
  name: string
  source: 'local' | 'global'
  detail: string
}
export const GLOBAL_VARIABLE_DETAIL = 'Global variable'

/** The fields by which a node names what it gives to others, and what that is. */
const DECLARED: Partial<Record<AutomationNodeType, readonly (readonly [field: string, detail: string])[]>> = {
  setVariableAction: [['name', 'Set variable']],
  readGitDiffAction: [['outputVariable', 'Read git diff']],
  readShellOutputAction: [['outputVariable', 'Read shell output']],
  readScriptOutputAction: [['outputVariable', 'Read script output']],
  readFileAction: [['outputVariable', 'Read file']],
  writeFileAction: [['outputVariable', 'Write-file result']],
  httpRequestAction: [['outputVariable', 'HTTP response']],
  graphqlRequestAction: [['outputVariable', 'GraphQL response']],
  userDatabaseAction: [['outputVariable', 'User database result']],
  kvStorageAction: [['outputVariable', 'KV storage result']],
  runAiStructuredOutputAction: [['outputVariable', 'Structured AI output']],
  runAiPromptAction: [
    ['responseVariable', 'AI response'],
    ['sessionVariable', 'AI session reference'],
  ],
  waitForAiSessionAction: [['responseVariable', 'AI response']],
  continueAiThreadAction: [['responseVariable', 'AI response']],
  forEachAction: [
    ['itemVariable', 'For each item'],
    ['indexVariable', 'For each index'],
    ['resultVariable', 'For each results'],
  ],
  readTaskAction: [['outputVariable', 'Task']],
  createTaskAction: [['outputVariable', 'Task']],
}
/** What triggers give to every node of their run. */
const GIVEN: Partial<Record<AutomationNodeType, readonly (readonly [name: string, detail: string])[]>> = {
  aiThreadTrigger: [['thread', 'AI thread event']],
  taskWorkflowTrigger: [['task', 'Task workflow']],
  taskStatusTrigger: [
    ['task', 'Task status change'],
    ['change', 'Status change'],
  ],
}

export function collectLocalVariables({
  data,
  type,
}: Pick<AutomationNode, 'data' | 'type'>): TemplateVariable[] {
  const named = (DECLARED[type] ?? []).map(([field, detail]) => [data[field], detail] as const)
  return [...named, ...(GIVEN[type] ?? [])].flatMap(([name, detail]) =>
    isValidVariableName(name) ? [{ name: name.trim(), source: 'local' as const, detail }] : [],
  )
}
/** What templates of a graph can read, each name once: the first to declare it counts. */
export function collectTemplateVariables(
  nodes: readonly AutomationNode[],
  globals: readonly { name: string; description?: string }[],
): TemplateVariable[] {
  const found = new Map<string, TemplateVariable>()
  const all = [
    ...nodes.flatMap(collectLocalVariables),
    ...globals
      .filter(({ name }) => isValidVariableName(name))
      .map(({ description, name }) => ({
        name: name.trim(),
        source: 'global' as const,
        detail: description?.trim() || GLOBAL_VARIABLE_DETAIL,
      })),
  ]
  for (const variable of all) if (!found.has(variable.name)) found.set(variable.name, variable)
  return [...found.values()]
}
