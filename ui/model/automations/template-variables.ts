import { isValidVariableName } from '@shared/automation-templates.ts'
import { AUTOMATION_NODES } from '@shared/automations/node-catalog.ts'
import type { AutomationNode } from '@shared/automations/records.ts'

export interface TemplateVariable {
  name: string
  source: 'local' | 'global'
  detail: string
}
export const GLOBAL_VARIABLE_DETAIL = 'Global variable'

/** What the triggers of a graph tell its nodes beside the usual variables. */
export const listSeeds = (nodes: readonly Pick<AutomationNode, 'type'>[]): string[] =>
  nodes.flatMap(({ type }) => Object.keys(AUTOMATION_NODES[type].seeds ?? {}))

export function collectLocalVariables({
  data,
  type,
}: Pick<AutomationNode, 'data' | 'type'>): TemplateVariable[] {
  const { gives = {}, seeds = {} } = AUTOMATION_NODES[type]
  const named = Object.entries(gives).map(([field, detail]) => [data[field], detail] as const)
  return [...named, ...Object.entries(seeds)].flatMap(([name, detail]) =>
    isValidVariableName(name) ? [{ name: name.trim(), source: 'local' as const, detail: detail ?? '' }] : [],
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
