import { isDeepStrictEqual } from 'node:util'
import type { AutomationNodeType } from '@shared/automations/node-catalog.ts'
import type { Automation, AutomationGraph, AutomationNode } from '@shared/automations/records.ts'
import { expressionIdentifiers, templateExpressions } from '@shared/automation-templates.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import { type Judges, type Needed, requireWhole } from './judge.ts'
import { letsGoOn } from '../ai/thread-rights.ts'

/** Fields of steps by which something is started on this computer. */
const STARTING = new Set(['command', 'path'])
/** What a device needs to do the same by itself: a timer would do it in its place. */
const NEEDED: Partial<Record<AutomationNodeType, Needed>> = {
  runScriptAction: ['allowScripts'],
  restartScriptAction: ['allowScripts'],
  stopScriptAction: ['allowScripts'],
  readScriptOutputAction: ['allowScripts'],
  runAiPromptAction: ['allowAiSessions'],
  runAiStructuredOutputAction: ['allowAiSessions'],
  // Nobody knows yet which thread that will be, and what its agent may do.
  continueAiThreadAction: ['allowAiSessions', 'allowAiGrantPermissions'],
  stopAiSessionAction: ['allowAiSessions'],
  gitOperationAction: ['allowGitMutations'],
  // Opens what it likes on the computer, or does what only its own window may.
  openAction: ['allowTerminals'],
  runCommandPaletteCommandAction: ['allowTerminals'],
  readTaskAction: ['allowTaskRead'],
  commentTaskAction: ['allowTaskWrite'],
  updateTaskAction: ['allowTaskWorkflow'],
  createTaskAction: ['allowTaskWorkflow'],
  moveTaskAction: ['allowTaskWorkflow'],
  completeTaskStepAction: ['allowTaskWorkflow'],
}

function* listFields(value: unknown, field = ''): Generator<[field: string, text: string]> {
  if (typeof value === 'string') yield [field, value]
  else if (Array.isArray(value)) for (const inner of value) yield* listFields(inner, field)
  else if (isPlainRecord(value))
    for (const [name, inner] of Object.entries(value)) yield* listFields(inner, name)
}
/** Conditions are expressions also without their braces. */
const listExpressions = (field: string, text: string) => [
  ...templateExpressions(text),
  ...(field.startsWith('condition') ? [text] : []),
]
function neededFor({ data, type }: AutomationNode, secrets: ReadonlySet<string>): Needed {
  const byFields = [...listFields(data)].flatMap(([field, text]): Needed => {
    if (STARTING.has(field) && text.trim()) return ['allowTerminals']
    // A request could carry them away.
    if (
      listExpressions(field, text)
        .flatMap(expressionIdentifiers)
        .some(name => secrets.has(name))
    )
      return ['allowTerminals']
    return field === 'permissionMode' && letsGoOn(text) ? ['allowAiGrantPermissions'] : []
  })
  return [...(NEEDED[type] ?? []), ...byFields]
}

/** An automation runs by itself: who writes a command into it runs that command. What was there before may stay. */
export function createAutomationJudges(
  findGraph: (automationId: string) => AutomationGraph | undefined,
  /** The names of the person's global variables. */
  listGlobals: () => readonly string[],
) {
  function changing(graph: AutomationGraph, before: AutomationGraph | undefined): Needed {
    const known = before?.nodes ?? []
    const changed = graph.nodes.filter(
      ({ data, type }) => !known.some(node => node.type === type && isDeepStrictEqual(node.data, data)),
    )
    requireWhole(changed)
    const secrets = new Set(['env', ...listGlobals()])
    return ['allowAutomationManagement', ...changed.flatMap(node => neededFor(node, secrets))]
  }
  return {
    add_automation: ({ automation }: { automation: Automation }) => changing(automation.graph, undefined),
    update_automation_graph: ({ automationId, graph }) => changing(graph, findGraph(automationId)),
  } satisfies Partial<Judges>
}
