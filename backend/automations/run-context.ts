import type { AutomationChain } from '@shared/automations/chain.ts'
import { AUTOMATION_NODES, type AutomationStepType } from '@shared/automations/node-catalog.ts'
import type { TASK_STEP_OUTCOMES } from '@shared/automations/nodes/tasks.ts'
import type { Automation, AutomationDebugStep, AutomationNode } from '@shared/automations/records.ts'
import { formatValue, renderTemplate, resolveTemplate, type Scope } from './expressions.ts'
import { parseSessionRef, templateSpans } from '@shared/automation-templates.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import type { TaskTimelineEntry } from '@shared/contract/task-records.ts'
import type { CommandName, CommandPayload, CommandResult } from '@shared/contract/index.ts'
import type { Project } from '@shared/contract/workspace.ts'
import type { AgentWork } from '../ai/work-threads.ts'
import type { Backend } from '../service.ts'
import { type CommandValue, type FilledCommand, fillCommand, markOf } from './command-values.ts'
import type { ShellRequest, ShellResult } from './shell.ts'

/** What the areas of the backend answer, called as the page does. */
export type Invoke = <N extends CommandName>(name: N, payload: CommandPayload<N>) => Promise<CommandResult<N>>

/** How a run ended the step of a task that it was started for. */
export interface TaskStepResult {
  outcome: (typeof TASK_STEP_OUTCOMES)[number]
  message: string
}
/** The step of a task that a run carries out. */
export interface TaskStepDesk {
  complete: (result: TaskStepResult) => void
  /** So many parts of the plan are finished. */
  setProgress: (count: number) => void
}
/** What nodes need of the program around them. */
export interface Surroundings {
  backend: Backend
  invoke: Invoke
  work: AgentWork
  /** Runs a command without a terminal. */
  runShell: (request: ShellRequest) => Promise<ShellResult>
  /** What the person has defined for all commands, as it was when the run began. */
  environment: Readonly<Record<string, string>>
  commentOnTask: (taskId: string, body: string) => TaskTimelineEntry
  /** Lets the page do something for a run. */
  askPage: (kind: 'openShellPane' | 'runCommandPalette', payload: Record<string, unknown>) => Promise<unknown>
  taskStep?: TaskStepDesk
  /** This run and those that have led to it. */
  chain: AutomationChain
  /** Somebody has started the run and waits for it: panes that it opens come to the front. */
  focus?: boolean
}

/**
 * A node at work: its fields with the run's values in them, and what it can reach. Its step ends when what it answers
 * settles; an error ends the run as well, or the turn of the loop around it.
 */
export interface NodeContext<Fields extends string = string> extends Surroundings {
  automation: Automation
  /** Only the fields that its record has. */
  node: Omit<AutomationNode, 'data'> & { data: Readonly<{ label: string } & Record<Fields, unknown>> }
  executionId: string
  step: AutomationDebugStep
  /** Aborted when the whole run is to end; a step that goes on for five seconds more is given up. */
  signal: AbortSignal
  scope: () => Scope
  /** Writes a variable of the run; without a name nothing is kept. */
  set: (name: unknown, value: unknown) => void
  projects: () => readonly Project[]
  /** Shows in the record what a field was once the run's values stood in it. */
  noteInput: (field: string, value: unknown) => void
  /** Told how to end this step alone, as the person can; the end of the run calls it, too. */
  onKill: (kill: () => void) => void
}

export const fieldText = <F extends string>({ node }: NodeContext<F>, name: NoInfer<F>): string => {
  const value: unknown = node.data[name]
  return typeof value === 'string' ? value : ''
}
/** The thread that a variable leads to: an earlier step's, or one named by its id. */
export function findThread<F extends string>(context: NodeContext<F>, field: NoInfer<F>): string {
  const text = fieldText(context, field)
  const name = parseSessionRef(text)?.variableName ?? ''
  const value = context.scope()[name]
  const threadId = isPlainRecord(value) ? value.threadId : value
  if (typeof threadId !== 'string' || !threadId) throw new Error(`“${text}” leads to no conversation.`)
  return threadId
}
/** A field as text, with the run's values written into it. */
export function filledText<F extends string>(context: NodeContext<F>, name: NoInfer<F>): string {
  const source = fieldText(context, name)
  const text = renderTemplate(source, context.scope())
  if (text !== source) context.noteInput(name, text)
  return text
}
/** A field whose value may be of any kind. */
export function filledValue<F extends string>(context: NodeContext<F>, name: NoInfer<F>): unknown {
  const source = fieldText(context, name)
  const value = resolveTemplate(source, context.scope())
  if (value !== source) context.noteInput(name, value)
  return value
}

/** A command in which a value from elsewhere stays a value. Only one that is the whole text is taken as a command. */
export function filledCommand(context: NodeContext<'command'>): FilledCommand {
  const name = 'command'
  const text = fieldText(context, name)
  const shown = filledText(context, name)
  const spans = templateSpans(text)
  const isWhole = spans.length === 1 && /^\s*\{\{\s*$/.test(text.slice(0, spans[0]!.from))
  if (!spans.length || (isWhole && /^\s*\}\}\s*$/.test(text.slice(spans[0]!.to))))
    return { command: shown, env: {} }
  const values: CommandValue[] = []
  const marked = renderTemplate(text, context.scope(), value => {
    const { source } = spans[values.length]!
    return markOf(values.push({ source, text: formatValue(value) }))
  })
  return fillCommand(marked, values)
}
/** What the person knows a field as. */
export const labelOf = ({ node: { type } }: Pick<NodeContext, 'node'>, name: string): string =>
  AUTOMATION_NODES[type].fields[name]?.label ?? name
/** Whether a place in a JSON text lies within one of its strings. */
function isInString(before: string): boolean {
  return before.replace(/\\./gs, '').split('"').length % 2 === 0
}
/** A field that holds JSON: a value keeps its kind there, and can't end the text that it stands in. */
export function filledJson<F extends string>(context: NodeContext<F>, name: NoInfer<F>): unknown {
  const text = fieldText(context, name)
  const value = /^\s*\{\{/.test(text) ? filledValue(context, name) : jsonText(context, name)
  if (typeof value !== 'string') return value
  try {
    return JSON.parse(value || 'null')
  } catch (error) {
    throw new Error(`“${labelOf(context, name)}” is no valid JSON: ${(error as Error).message}`, {
      cause: error,
    })
  }
}
export function jsonText<F extends string>(context: NodeContext<F>, name: NoInfer<F>): string {
  return renderTemplate(fieldText(context, name), context.scope(), (value, before) =>
    isInString(before)
      ? JSON.stringify(formatValue(value)).slice(1, -1)
      : (JSON.stringify(value ?? null) ?? 'null'),
  )
}

/** The project that a node names, or else the automation's own. */
export function projectOf(context: NodeContext<'projectId'>): Project {
  const id = context.node.data.projectId || context.automation.projectId
  const project = context.projects().find(known => known.id === id)
  if (!project) throw new Error('The project of this step is no longer known.')
  return project
}
/** What a step gives to those after it, and by which of its ways it is left. */
export interface NodeResult {
  output?: unknown
  way?: string
}
export type RunNode<Fields extends string = string> = (
  context: NodeContext<Fields>,
) => Promise<NodeResult | void> | NodeResult | void
/** What the backend must do for one room of the catalogue. */
export type StepsOf<Room> = {
  readonly [T in Extract<keyof Room, AutomationStepType>]: RunNode<
    Room[T] extends { fields: infer F } ? keyof F & string : never
  >
}

/** Keeps the result under the name that the node has for it. */
export function keep(context: NodeContext<'outputVariable'>, output: unknown): NodeResult {
  context.set(context.node.data.outputVariable, output)
  return { output }
}
export const numberField = <F extends string>({ node }: NodeContext<F>, name: NoInfer<F>): number | null => {
  const value: unknown = node.data[name]
  return typeof value === 'number' ? value : null
}
/** Without an exit code somebody ended it. */
export const describeExit = (what: string, exitCode: number | null): string =>
  exitCode === null ? `${what} was ended early.` : `${what} ended with exit code ${exitCode}.`
