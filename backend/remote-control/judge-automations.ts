import { isDeepStrictEqual } from 'node:util'
import { type AutomationNodeType, NODE_GROUPS } from '@shared/automations/node-catalog.ts'
import type { Automation, AutomationGraph, AutomationNode } from '@shared/automations/records.ts'
import { expressionIdentifiers, templateExpressions } from '@shared/automation-templates.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import { type Judges, type Needed, requireWhole } from './judge.ts'
import { letsGoOn } from '../ai/thread-rights.ts'

/** Fields of a step that make it run something on this computer. */
const STARTING = new Set(['command', 'path'])
/** Permissions that a device needs for every step of a group. They are the same as for doing it directly. */
const OF_GROUP: Readonly<Record<string, Needed>> = {
  'actions-scripts': ['allowScripts'],
  'actions-ai': ['allowAiSessions'],
  tasks: ['allowTaskRead'],
}
/** Git runs hooks of the project, for example after it has made a worktree. */
const MAY_RUN_HOOKS: Needed = ['allowGitMutations', 'allowScripts']
/** Permissions that a step needs besides those of its group. */
const NEEDED: Partial<Record<AutomationNodeType, Needed>> = {
  // The step gets the thread, and could send away what was said in it.
  aiThreadTrigger: ['allowAiSessions'],
  readScriptOutputAction: ['allowScripts'],
  // The thread is chosen only when the step runs, and its agent may have any rights.
  continueAiThreadAction: ['allowAiGrantPermissions'],
  gitOperationAction: MAY_RUN_HOOKS,
  // These steps can open anything on the computer, or run commands that otherwise only the desktop window may run.
  openAction: ['allowTerminals'],
  runCommandPaletteCommandAction: ['allowTerminals'],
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
/** Returns the expressions in a field. A condition is one, even without braces. */
const listExpressions = (field: string, text: string) => [
  ...templateExpressions(text),
  ...(field.startsWith('condition') ? [text] : []),
]
function neededFor({ data, type }: AutomationNode, secrets: ReadonlySet<string>): Needed {
  const byFields = [...listFields(data)].flatMap(([field, text]): Needed => {
    if (STARTING.has(field) && text.trim()) return ['allowTerminals']
    // If a step uses a secret variable, it could send it somewhere else.
    if (
      listExpressions(field, text)
        .flatMap(expressionIdentifiers)
        .some(name => secrets.has(name))
    )
      return ['allowTerminals']
    // The folder is known only when the step runs, and could be any.
    if (field === 'cwd' && listExpressions(field, text).length) return ['allowTerminals']
    if (field === 'target' && text === 'newWorktree') return MAY_RUN_HOOKS
    // A custom agent has rules of its own, and may never ask for permission.
    if (field === 'agentId' && text.startsWith('agent:')) return ['allowAiGrantPermissions']
    return field === 'permissionMode' && letsGoOn(text) ? ['allowAiGrantPermissions'] : []
  })
  const group = NODE_GROUPS.find(({ nodes }) => Object.hasOwn(nodes, type))?.id ?? ''
  return [...(OF_GROUP[group] ?? []), ...(NEEDED[type] ?? []), ...byFields]
}

/**
 * Decides which permissions a device needs to change an automation. Its commands run later, and aren't checked then. So the
 * device has to be allowed to run each command that it adds. Steps that existed before may stay.
 */
export function createAutomationJudges(
  findGraph: (automationId: string) => AutomationGraph | undefined,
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
