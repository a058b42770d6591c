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

/** Calls a command of any backend service, as the page does. */
export type Invoke = <N extends CommandName>(name: N, payload: CommandPayload<N>) => Promise<CommandResult<N>>

/** The result of a run that was started for a task's step. */
export interface TaskStepResult {
  outcome: (typeof TASK_STEP_OUTCOMES)[number]
  message: string
}
/** Reports results of a run to the task's step. */
export interface TaskStepDesk {
  complete: (result: TaskStepResult) => void
  /** Number of finished parts of the plan. */
  setProgress: (count: number) => void
}
export interface Surroundings {
  backend: Backend
  invoke: Invoke
  work: AgentWork
  runShell: (request: ShellRequest) => Promise<ShellResult>
  /** The person's environment variables for commands, as of the run's start. */
  environment: Readonly<Record<string, string>>
  commentOnTask: (taskId: string, body: string) => TaskTimelineEntry
  askPage: (kind: 'openShellPane' | 'runCommandPalette', payload: Record<string, unknown>) => Promise<unknown>
  taskStep?: TaskStepDesk
  /** The automations that led to this run, including its own. */
  chain: AutomationChain
  /** The person started the run and waits for it, so panes that it opens get the focus. */
  focus?: boolean
}

/** A running node with the values and services that it can use. An error ends the run, or the current iteration of a loop. */
export interface NodeContext<Fields extends string = string> extends Surroundings {
  automation: Automation
  /** Only the fields that the node's type declares. */
  node: Omit<AutomationNode, 'data'> & { data: Readonly<{ label: string } & Record<Fields, unknown>> }
  executionId: string
  step: AutomationDebugStep
  /** Aborted when the run ends. A step that takes more than five seconds after that is abandoned. */
  signal: AbortSignal
  scope: () => Scope
  /** Sets a variable of the run. Ignored if the name is invalid or empty. */
  set: (name: unknown, value: unknown) => void
  projects: () => readonly Project[]
  /** Records a field's value after variables were inserted. */
  noteInput: (field: string, value: unknown) => void
  /** Sets the function that ends only this step. It is also called when the run ends. */
  onKill: (kill: () => void) => void
}

export const fieldText = <F extends string>({ node }: NodeContext<F>, name: NoInfer<F>): string => {
  const value: unknown = node.data[name]
  return typeof value === 'string' ? value : ''
}
/** The id of the thread that a variable refers to: from an earlier step, or the id itself. */
export function findThread<F extends string>(context: NodeContext<F>, field: NoInfer<F>): string {
  const text = fieldText(context, field)
  const name = parseSessionRef(text)?.variableName ?? ''
  const value = context.scope()[name]
  const threadId = isPlainRecord(value) ? value.threadId : value
  if (typeof threadId !== 'string' || !threadId) throw new Error(`“${text}” leads to no conversation.`)
  return threadId
}
export function filledText<F extends string>(context: NodeContext<F>, name: NoInfer<F>): string {
  const source = fieldText(context, name)
  const text = renderTemplate(source, context.scope())
  if (text !== source) context.noteInput(name, text)
  return text
}
/** A field whose value may have any type. */
export function filledValue<F extends string>(context: NodeContext<F>, name: NoInfer<F>): unknown {
  const source = fieldText(context, name)
  const value = resolveTemplate(source, context.scope())
  if (value !== source) context.noteInput(name, value)
  return value
}

/**
 * The command, with values inserted so that the shell doesn't interpret them. Only a value that is the whole field is run as a
 * command.
 */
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
/** The field's label on the page. */
export const labelOf = ({ node: { type } }: Pick<NodeContext, 'node'>, name: string): string =>
  AUTOMATION_NODES[type].fields[name]?.label ?? name
/** Whether the end of a JSON text lies within a string. */
function isInString(before: string): boolean {
  return before.replace(/\\./gs, '').split('"').length % 2 === 0
}
/** Parses a JSON field. Inserted values keep their type, and can't end the string that contains them. */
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

export function projectOf(context: NodeContext<'projectId'>): Project {
  const id = context.node.data.projectId || context.automation.projectId
  const project = context.projects().find(known => known.id === id)
  if (!project) throw new Error('The project of this step is no longer known.')
  return project
}
/** A step's output, and the node's output edge to follow. */
export interface NodeResult {
  output?: unknown
  way?: string
}
export type RunNode<Fields extends string = string> = (
  context: NodeContext<Fields>,
) => Promise<NodeResult | void> | NodeResult | void
/** The functions that the backend has to provide for a group of node types. */
export type StepsOf<Room> = {
  readonly [T in Extract<keyof Room, AutomationStepType>]: RunNode<
    Room[T] extends { fields: infer F } ? keyof F & string : never
  >
}

export function keep(context: NodeContext<'outputVariable'>, output: unknown): NodeResult {
  context.set(context.node.data.outputVariable, output)
  return { output }
}
export const numberField = <F extends string>({ node }: NodeContext<F>, name: NoInfer<F>): number | null => {
  const value: unknown = node.data[name]
  return typeof value === 'number' ? value : null
}
/** A missing exit code means that the process was killed. */
export const describeExit = (what: string, exitCode: number | null): string =>
  exitCode === null ? `${what} was ended early.` : `${what} ended with exit code ${exitCode}.`
