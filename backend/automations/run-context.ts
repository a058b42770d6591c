import { existsSync } from 'node:fs'
import type { AutomationChain } from '@shared/automations/chain.ts'
import { AUTOMATION_NODES, type AutomationStepType } from '@shared/automations/node-catalog.ts'
import type { TASK_STEP_OUTCOMES } from '@shared/automations/nodes/tasks.ts'
import type { Automation, AutomationDebugStep, AutomationNode } from '@shared/automations/records.ts'
import {
  formatPresent,
  formatValue,
  renderTemplate,
  requireValue,
  resolveTemplate,
  type Scope,
} from './expressions.ts'
import { templateExpressions } from '@shared/automation-templates.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import type { TaskTimelineEntry } from '@shared/contract/task-records.ts'
import type { Project } from '@shared/contract/workspace.ts'
import type { AgentWork } from '../ai/work-threads.ts'
import type { Backend, Invoke } from '../service.ts'
import { requireFolderOf } from '../workspace/project-folder.ts'
import { type CommandValue, type FilledCommand, fillCommand, markOf } from './command-values.ts'
import type { ShellRequest, ShellResult } from './shell.ts'

/** A folder in which steps work on a project, in place of the project's own. */
export interface Worktree {
  projectId: string
  folder: string
}

/** The result of an automation that was started for a step of a task. */
export interface TaskStepResult {
  outcome: (typeof TASK_STEP_OUTCOMES)[number]
  message: string
}
/** Reports an automation's results to the step of the task. */
export interface TaskStepDesk {
  complete: (result: TaskStepResult) => void
  /** Reports how many parts of the task's plan are finished. */
  setProgress: (count: number) => void
}
export interface Surroundings {
  backend: Backend
  invoke: Invoke
  work: AgentWork
  runShell: (request: ShellRequest) => Promise<ShellResult>
  /** The environment variables for commands, as they were when the run began. */
  environment: Readonly<Record<string, string>>
  commentOnTask: (taskId: string, body: string) => TaskTimelineEntry
  askPage: (kind: 'openShellPane' | 'runCommandPalette', payload: Record<string, unknown>) => Promise<unknown>
  taskStep?: TaskStepDesk
  /** The automations that led to this run. Its own is the last. */
  chain: AutomationChain
  /** Whether the person has started the automation and waits for it. Panes that it opens then get the focus. */
  focus: boolean
}

/** Context of a running node: its values and the services it can use. An error ends the run, or the current pass of a loop. */
export interface NodeContext<Fields extends string = string> extends Surroundings {
  automation: Automation
  /** The node, with only those fields that its type has. */
  node: Omit<AutomationNode, 'data'> & { data: Readonly<{ label: string } & Record<Fields, unknown>> }
  executionId: string
  stepId: string
  /** Records what a step knows before it ends, such as the terminal in which its program runs. The page shows that at once. */
  note: (known: { output?: unknown; runtimeTarget?: AutomationDebugStep['runtimeTarget'] }) => void
  /** Notes if the step's agent waits for the person's answer. */
  noteAsking: (isAsking: boolean) => void
  /**
   * Aborted when the run is stopped. If a step needs more than five seconds after that, the run no longer waits for it, unless the
   * person can kill its program.
   */
  signal: AbortSignal
  scope: () => Scope
  /** Sets a variable of the run. Does nothing if the name is empty or not allowed. */
  set: (name: unknown, value: unknown) => void
  /** Tells if any step reads a variable. An error that is only stored in an unread variable would go unnoticed. */
  isRead: (name: unknown) => boolean
  projects: () => readonly Project[]
  /** Returns the folder in which the step works on a project: the project's own, or the worktree of the run's task or thread. */
  folderOf: (project: Pick<Project, 'id' | 'path'>) => string
  /** Returns the branch that the run keeps in a folder. Throws if another one is checked out. */
  requireBranch: (folder: string) => string | null
  /** Sets the worktree in which the following steps work on a project. */
  moveTo: (worktree: Worktree) => void
  /**
   * Files that an earlier step couldn't read completely, with the reason. Steps refuse to overwrite them, because the new text may
   * be based on the incomplete one, and the rest would be lost.
   */
  partlyRead: Map<string, string>
  /** The threads to which the run has given a prompt, while no step waits for their agents. */
  unawaited: Set<string>
  /** Records the value of a field, after variables were filled in. */
  noteInput: (field: string, value: unknown) => void
  /** Sets the function that ends only this step. It is also called when the whole run is stopped, then with `withRun`. */
  onKill: (kill: (withRun: boolean) => void) => void
}

export const fieldText = <F extends string>({ node }: NodeContext<F>, name: NoInfer<F>): string => {
  const value: unknown = node.data[name]
  return typeof value === 'string' ? value : ''
}
/** Returns the id of the thread that a variable stands for. The variable may contain the id, or the result of an earlier step. */
export function findThread<F extends string>(context: NodeContext<F>, field: NoInfer<F>): string {
  const text = fieldText(context, field)
  const name = text.trim().split('.')[0]!
  const value = context.scope()[name]
  const threadId = isPlainRecord(value) ? value.threadId : value
  if (typeof threadId !== 'string' || !threadId) throw new Error(`“${text}” leads to no conversation.`)
  return threadId
}
export function filledText<F extends string>(
  context: NodeContext<F>,
  name: NoInfer<F>,
  insert?: Parameters<typeof renderTemplate>[2],
): string {
  const source = fieldText(context, name)
  const text = renderTemplate(source, context.scope(), insert)
  if (text !== source) context.noteInput(name, text)
  return text
}
/** Returns a text that only people and agents read. An empty value, such as the size of a task without one, may leave a gap. */
export const filledProse = <F extends string>(context: NodeContext<F>, name: NoInfer<F>): string =>
  filledText<F>(context, name, formatValue)
/**
 * Writes a value into an address. It can't add parameters, or end the place in which it stands. Only an address as a whole, or all
 * of its parameters, may come from a value as they are.
 */
function inAddress(value: unknown, source: string, before: string, after: string): string {
  const text = formatPresent(value, source)
  if (!before.trim() || before.endsWith('?')) return text
  const isInHost = /^[^/]*\/\/[^/]*$/.test(before) && /^[^/?#\s]/.test(after)
  if (isInHost || /[?#]/.test(before)) return encodeURIComponent(text)
  // A path may consist of several names.
  return encodeURI(text).replace(/[?#]/g, encodeURIComponent)
}
export const filledAddress = (context: NodeContext<'url'>): string =>
  filledText(context, 'url', inAddress).trim()
/** Returns the value of a field. It may have any type. */
export function filledValue<F extends string>(context: NodeContext<F>, name: NoInfer<F>): unknown {
  const source = fieldText(context, name)
  const value = resolveTemplate(source, context.scope())
  if (value !== source) context.noteInput(name, value)
  return value
}

/** Matches an expression that allows an empty text itself, as in `{{ folder ?? "" }}`. */
const ALLOWS_NOTHING = /[?:|]\s*(?:""|'')/
/**
 * Formats a value for a command, without line breaks at its end, as a shell does with the output of another command. An empty one
 * is refused: `cd {{ folder }} && rm -rf *` would delete what is in the wrong folder.
 */
function inCommand(value: unknown, source: string): string {
  const text = formatPresent(value, source).replace(/[\r\n]+$/, '')
  if (!text && !ALLOWS_NOTHING.test(source))
    throw new Error(`{{ ${source} }} is empty. If it may be, write {{ ${source} ?? "" }}.`)
  return text
}
/**
 * Returns the node's command. Values are written into it in such a way that the shell doesn't run them as code. Only if a value
 * is the whole field, it is run as a command.
 */
export function filledCommand(context: NodeContext<'command'>): FilledCommand {
  const shown = filledText(context, 'command', inCommand)
  const values: CommandValue[] = []
  const marked = renderTemplate(fieldText(context, 'command'), context.scope(), (value, source) =>
    markOf(values.push({ source, text: inCommand(value, source) })),
  )
  return marked.trim() === markOf(1) ? { command: shown, env: {} } : fillCommand(marked, values)
}
/** Returns the name that a field has on the page. */
export const labelOf = ({ node: { type } }: Pick<NodeContext, 'node'>, name: string): string =>
  AUTOMATION_NODES[type].fields[name]?.label ?? name
/** Tells if a JSON text ends in the middle of a string. */
function isInString(before: string): boolean {
  return before.replace(/\\./gs, '').split('"').length % 2 === 0
}
/**
 * Reads a field that contains JSON. Values that are filled in keep their type, and can't end the string in which they stand. If the
 * whole field comes from values, it may also be a plain text.
 */
export function filledJson<F extends string>(context: NodeContext<F>, name: NoInfer<F>): unknown {
  const text = fieldText(context, name)
  const isGiven = /^\s*\{\{/.test(text)
  const value = isGiven
    ? requireValue(filledValue(context, name), templateExpressions(text).join())
    : jsonText(context, name)
  if (typeof value !== 'string') return value
  try {
    const read: unknown = JSON.parse(value || 'null')
    // The commit 12e4567 isn't a number.
    return isGiven && typeof read === 'number' && String(read) !== value.trim() ? value : read
  } catch (error) {
    if (isGiven) return value
    throw new Error(`“${labelOf(context, name)}” is no valid JSON: ${(error as Error).message}`, {
      cause: error,
    })
  }
}
export function filledObject<F extends string>(context: NodeContext<F>, name: F): Record<string, unknown> {
  const value = fieldText(context, name).trim() ? filledJson<F>(context, name) : {}
  if (!isPlainRecord(value)) throw new Error(`“${labelOf(context, name)}” must be a JSON object.`)
  return value
}
export function jsonText<F extends string>(context: NodeContext<F>, name: NoInfer<F>): string {
  return renderTemplate(fieldText(context, name), context.scope(), (value, source, before) =>
    isInString(before) ? JSON.stringify(formatPresent(value, source)).slice(1, -1) : JSON.stringify(value),
  )
}

export function projectOf(context: NodeContext<'projectId'>): Project {
  const id = context.node.data.projectId || context.automation.projectId
  const project = context.projects().find(known => known.id === id)
  if (!project) throw new Error('The project of this step is no longer known.')
  return project
}
/**
 * Returns the folder in which the step works. Throws if it is missing: a step that writes a file would create it again, and the
 * steps after it would work there.
 */
export async function folderOf(context: NodeContext<'projectId'>): Promise<string> {
  const project = projectOf(context)
  const folder = context.folderOf(project)
  if (folder === project.path) await requireFolderOf(context.backend.database.documents, project)
  else if (!existsSync(folder)) throw new Error(`The worktree ${folder} no longer exists.`)
  return folder
}
/** Thrown by a step that the person has stopped. That doesn't count as a failure. The message says if its program may still run. */
export class StepStopped extends Error {}
/** Result of a step, and the name of the output at which the run continues. */
export interface NodeResult {
  output?: unknown
  /** Why the step counts as failed, although the run continues after it. */
  failure?: string
  way?: string
}
export type RunNode<Fields extends string = string> = (
  context: NodeContext<Fields>,
) => Promise<NodeResult | void> | NodeResult | void
/** Type for the functions of a group of nodes. Makes sure that each type of node has one. */
export type StepsOf<Room> = {
  readonly [T in Extract<keyof Room, AutomationStepType>]: RunNode<
    Room[T] extends { fields: infer F } ? keyof F & string : never
  >
}

/** Writes the result of a step to its output variable. */
export function keep(context: NodeContext<'outputVariable'>, output: unknown): NodeResult {
  context.set(context.node.data.outputVariable, output)
  return { output }
}
/** The highest number in a field. Many are times in milliseconds, and a timer for more than these 25 days would end at once. */
const MAX_NUMBER = 2 ** 31 - 1
export const numberField = <F extends string>({ node }: NodeContext<F>, name: NoInfer<F>): number | null => {
  const value: unknown = node.data[name]
  return typeof value === 'number' ? Math.min(value, MAX_NUMBER) : null
}
/** Explains how a program has ended. If it has no exit code, it was ended by somebody. */
export const describeExit = (what: string, exitCode: number | null): string =>
  exitCode === null ? `${what} was ended early.` : `${what} ended with exit code ${exitCode}.`
