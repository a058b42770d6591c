/*
 * Gathers the variable names that templates of a graph can refer to. They come from the outputs
 * and seeds that the node catalog declares for each type, and from the global variables. All are
 * brought into one shape and merged by name.
 */
import { isValidVariableName } from '@shared/automation-templates.ts'
import { AUTOMATION_NODES } from '@shared/automations/node-catalog.ts'
import type { NodeField } from '@shared/automations/nodes/field.ts'
import type { AutomationNode } from '@shared/automations/records.ts'

export interface TemplateVariable {
  name: string
  source: 'local' | 'global'
  detail: string
  /**
   * Names that can follow a dot, if any are known.
   */
  parts?: readonly string[]
}
export const GLOBAL_VARIABLE_DETAIL = 'Global variable'

/** Members of the values that triggers provide. */
const SEED_PARTS: Readonly<Record<string, readonly string[]>> = {
  thread: ['title', 'status', 'error', 'id'],
  pullRequest: ['number', 'title', 'htmlUrl', 'headRef', 'baseRef', 'authorLogin', 'state'],
  task: ['number', 'title', 'body', 'status', 'size', 'id'],
  change: ['from', 'to'],
}
/**
 * A name appears once for each node that provides it, so the list can contain duplicates.
 */
export const listSeeds = (nodes: readonly Pick<AutomationNode, 'type'>[]): string[] =>
  nodes.flatMap(({ type }) => Object.keys(AUTOMATION_NODES[type].seeds ?? {}))

function collectLocalVariables({ data, type }: Pick<AutomationNode, 'data' | 'type'>): TemplateVariable[] {
  const { fields, gives = {}, seeds = {} } = AUTOMATION_NODES[type]
  // The keys of `gives` are data fields in which the variable's name is stored, while the keys of
  // `seeds` are the names themselves. Both become the same triple of name, detail and parts.
  const named = Object.entries(gives).map(([key, detail]) => {
    const field = (fields as Readonly<Record<string, NodeField>>)[key]
    return [data[key], detail, field?.kind === 'variable' ? field.parts : undefined] as const
  })
  const told = Object.entries(seeds).map(([name, detail]) => [name, detail, SEED_PARTS[name]] as const)
  // A field without a valid name defines no variable. Names are trimmed, so spaces around one
  // don't make it a different variable.
  return [...named, ...told].flatMap(([name, detail, parts]) =>
    isValidVariableName(name)
      ? [{ name: name.trim(), source: 'local' as const, detail: detail ?? '', ...(parts && { parts }) }]
      : [],
  )
}
/** All variables that templates of a graph can use. If a name occurs several times, the first one counts. */
export function collectTemplateVariables(
  nodes: readonly AutomationNode[],
  globals: readonly { name: string; description?: string }[],
): TemplateVariable[] {
  const found = new Map<string, TemplateVariable>()
  // Nodes come before globals, so a variable set in the graph hides a global one of the same name.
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
