/*
 * Defines the shape of the problems found in an automation graph and holds checks that look for
 * some of them. The node checks inspect one node and append to an array owned by the caller, so
 * several can run in sequence and gather their results. They are independent of each other and
 * stay silent on nodes they don't concern.
 */
import { validateCronExpression } from '@shared/automations/cron-syntax.ts'
import { isReservedVariableName } from '@shared/automation-templates.ts'
import type { GraphNode } from '@shared/automations/graph.ts'
import { AUTOMATION_NODES } from '@shared/automations/node-catalog.ts'
import type { AutomationNode } from '@shared/automations/records.ts'
import { trimmedText } from '@shared/value-coercers.ts'

export type AutomationIssueCode =
  | 'unavailableNodeType'
  | 'noTriggers'
  | 'missingRequiredField'
  | 'invalidCron'
  | 'invalidJsonSchema'
  | 'unknownScriptRef'
  | 'unknownProjectRef'
  | 'invalidSessionRef'
  | 'unknownVariable'
  | 'openTemplate'
  | 'invalidExpression'
  | 'unusedOutputVariable'
  | 'unreachableNode'
  | 'forEachBodyEscapes'
  | 'taskNodeWithoutTaskTrigger'
  | 'taskStepOutcomeInForEach'
  | 'taskWorkflowOverlap'
  | 'unknownTaskSize'
  | 'unknownTaskStatus'

export interface AutomationIssue {
  /** Null for an issue with the whole graph. */
  nodeId: string | null
  severity: 'error' | 'warning'
  code: AutomationIssueCode
  message: string
  /** Name of the invalid field in the node's data. */
  field?: string
  /**
   * Set by the unused-output check, which names a variable instead of a field.
   */
  variableName?: string
}

/**
 * Builds the issue without adding it to a list; the caller does that.
 */
export function missingFieldIssue({ id }: GraphNode, field: string, message: string): AutomationIssue {
  return { nodeId: id, severity: 'error', code: 'missingRequiredField', message, field }
}

/**
 * The fields to look at come from the catalog's `gives`, so a node type without it has nothing to
 * check. A reserved name is reported under the missing-field code, and only the message tells the
 * two cases apart.
 */
export function checkReservedOutputVariables(
  node: GraphNode & Pick<AutomationNode, 'type'>,
  issues: AutomationIssue[],
): void {
  for (const field of Object.keys(AUTOMATION_NODES[node.type].gives ?? {})) {
    const name = trimmedText(node.data[field])
    if (isReservedVariableName(name))
      issues.push(missingFieldIssue(node, field, `"${name}" is a reserved system variable name.`))
  }
}
export function checkCronTrigger({ id, type, data }: GraphNode, issues: AutomationIssue[]): void {
  const cron = type === 'cronTrigger' ? trimmedText(data.cron) : ''
  // An empty expression short-circuits to an empty string, which the next line treats as no
  // problem. Otherwise the validator's answer doubles as the explanation in the message.
  const problem = cron && validateCronExpression(cron)
  if (!problem) return
  const message = `Cron expression is invalid: ${problem}`
  issues.push({ nodeId: id, severity: 'warning', code: 'invalidCron', message, field: 'cron' })
}
/**
 * A blank schema is skipped here. For other node types the text is taken as empty, so they leave
 * at the same point.
 */
export function checkStructuredOutputSchema({ id, type, data }: GraphNode, issues: AutomationIssue[]): void {
  const schema = type === 'runAiStructuredOutputAction' ? trimmedText(data.schema) : ''
  if (!schema) return
  try {
    // Only the exception matters and the parsed value is dropped: "{" throws and is reported, "{}"
    // is not. Whether the JSON is a meaningful schema is not examined.
    JSON.parse(schema)
  } catch {
    const message = 'Structured-output schema is not valid JSON.'
    issues.push({ nodeId: id, severity: 'error', code: 'invalidJsonSchema', message, field: 'schema' })
  }
}
/**
 * A single read of the name anywhere in `reads` clears all its writers. Without one, each writer
 * gets its own warning, so two nodes writing the same variable yield two issues.
 */
export function checkUnusedOutputVariable(
  variableName: string,
  writers: readonly { nodeId: string }[],
  reads: readonly { variableName: string }[],
  issues: AutomationIssue[],
): void {
  if (reads.some(read => read.variableName === variableName)) return
  const message = `Output variable "${variableName}" is written but never read downstream.`
  for (const { nodeId } of writers)
    issues.push({ nodeId, severity: 'warning', code: 'unusedOutputVariable', message, variableName })
}
