/*
 * Turns the name, arguments and output of a tool call into links and buttons. appToolRefs reads
 * ids from the arguments, and argumentsBesideRefs then takes the same arguments with the resulting
 * refs and drops what the links already show. The two have to agree on argument names, so a key
 * that is newly read as an id also belongs in SHOWN_BY. toolOutputActions works apart from them:
 * it checks the targets listed in the output one by one and makes a button for each valid one. No
 * state is kept between calls.
 */
import { type MonitorSource, normalizeMonitorSource } from '@shared/ai/monitors.ts'
import { monitorSourceTarget } from '../monitors/monitor-sources.ts'
import { type Fields, isRecord, textOf, unwrapToolOutput } from '../tool-values.ts'

/**
 * A task is addressed by its project and number together. The projectId of an env is an empty
 * string if the call names an environment but no project.
 */
export type ToolRef =
  | { kind: 'project'; projectId: string }
  | { kind: 'env'; projectId: string; envId: string }
  | { kind: 'task'; projectId: string; number: number }
  | { kind: 'automation'; automationId: string }
  | { kind: 'script'; scriptId: string }
  | { kind: 'monitor'; monitorId: string }
  | { kind: 'thread'; threadId: string }
export const appEntityLabels: Readonly<Record<ToolRef['kind'], string>> = {
  project: 'Project',
  env: 'Environment',
  task: 'Task',
  automation: 'Automation',
  script: 'Script',
  thread: 'Thread',
  monitor: 'Monitor',
}

/**
 * Tells an environment id from other values that an argument called env may hold.
 */
const isEnvId = (text: string) => text.startsWith('wt:')

/**
 * Gives at most one ref. An automation target without an id isn't dropped at once but falls
 * through to the project check.
 */
function monitorSourceRefs(source: MonitorSource | null): ToolRef[] {
  if (!source) return []
  const target = monitorSourceTarget(source)
  if (target.kind === 'thread') return [{ kind: 'thread', threadId: target.threadId }]
  if (target.kind === 'script') return [{ kind: 'script', scriptId: target.scriptId }]
  if (target.kind === 'automation' && target.automationId)
    return [{ kind: 'automation', automationId: target.automationId }]
  // Not every kind of target has a projectId, hence the test for the property before it is read.
  const projectId = 'projectId' in target ? target.projectId : null
  return projectId ? [{ kind: 'project', projectId }] : []
}

/**
 * Collects the refs in a fixed order, with the project first. For example, set_task_env with
 * project_id 'p', number 4 and env 'local' gives a project, an env and a task.
 */
export function appToolRefs(name: string, fields: Fields): ToolRef[] {
  // Takes the first key with a non-empty text, so the order of the keys is their precedence;
  // without one the result is an empty string.
  const text = (...keys: string[]) => keys.map(key => textOf(fields[key])).find(Boolean) ?? ''
  const refs: ToolRef[] = []
  const projectId = text('project_id', 'projectId')
  if (projectId) refs.push({ kind: 'project', projectId })
  const env = text('env')
  // A plain env argument counts as an id only with the 'wt:' prefix, or as 'local' when a task's
  // environment is set. Other values stay ordinary arguments.
  const isNamed = isEnvId(env) || (env === 'local' && name === 'set_task_env')
  const envId = text('env_id', 'envId') || (isNamed ? env : '')
  if (envId) refs.push({ kind: 'env', projectId, envId })
  // A number means a task only for tools with 'task' in their name. The type is tested rather than
  // the value, so 0 would count too.
  if (projectId && name.includes('task') && typeof fields.number === 'number')
    refs.push({ kind: 'task', projectId, number: fields.number })
  const automationId = text('automation_id')
  if (automationId) refs.push({ kind: 'automation', automationId })
  const scriptId = text('script_id')
  if (scriptId) refs.push({ kind: 'script', scriptId })
  if (name === 'create_monitor') refs.push(...monitorSourceRefs(normalizeMonitorSource(fields.source)))
  // The key id doesn't say what it identifies, so it is read for this one tool only.
  if (name === 'cancel_monitor' && text('id')) refs.push({ kind: 'monitor', monitorId: text('id') })
  if (name === 'list_monitors' && text('threadId')) refs.push({ kind: 'thread', threadId: text('threadId') })
  return refs
}

/**
 * Argument names that a link of each kind makes redundant. The key env is missing here because
 * hiding it depends on its value.
 */
const SHOWN_BY: Readonly<Record<ToolRef['kind'], string[]>> = {
  project: ['project_id', 'projectId'],
  env: ['env_id', 'envId'],
  task: ['number'],
  automation: ['automation_id'],
  script: ['script_id'],
  monitor: ['id'],
  thread: ['threadId', 'source'],
}
/** The arguments that the links to `refs` don't show already. */
export function argumentsBesideRefs(fields: Fields, refs: readonly ToolRef[]): Fields {
  const shown = new Set(refs.flatMap(({ kind }) => SHOWN_BY[kind]))
  const env = textOf(fields.env)
  // Another value of env stays visible even beside a link made from env_id, since the link doesn't
  // show it.
  if (refs.some(({ kind }) => kind === 'env') && (isEnvId(env) || env === 'local')) shown.add('env')
  return Object.fromEntries(Object.entries(fields).filter(([key]) => !shown.has(key)))
}

export type ToolTarget =
  | { kind: 'pane'; tabId: string; paneId: string }
  | { kind: 'workspace'; tabId: string }
  | { kind: 'settings'; tab?: string; changeId?: string; changeAt?: number }
  | { kind: 'explorer'; panel?: string; projectId?: string }
  | { kind: 'automation'; automationId: string }
  | { kind: 'task'; projectId: string; number: number }
/**
 * The kind 'undo' goes with the label 'Undo', and 'show' with 'Open' or 'Show'.
 */
export interface ToolAction {
  kind: 'show' | 'undo'
  label: 'Open' | 'Show' | 'Undo'
  target: ToolTarget
}
const UNDONE = ['set_setting', 'reset_setting', 'set_keyboard_shortcut', 'reset_keyboard_shortcut']

/**
 * Copies only the known fields of a raw target, so extra ones don't get through. An unknown kind
 * or a missing required id gives null; settings and explorer have no required id and are accepted
 * with their kind alone.
 */
function readTarget(value: unknown): ToolTarget | null {
  if (!isRecord(value)) return null
  const { kind } = value
  // The names on the left must stay in the same order as the keys below, because they are matched
  // by position and the cast hides a mismatch.
  const [tabId, paneId, automationId, projectId, changeId] = [
    'tabId',
    'paneId',
    'automationId',
    'projectId',
    'changeId',
  ].map(key => textOf(value[key])) as [string, string, string, string, string]
  if (kind === 'pane') return tabId && paneId ? { kind, tabId, paneId } : null
  if (kind === 'workspace') return tabId ? { kind, tabId } : null
  // Returns an empty object for a missing text, so that spreading it adds no key at all.
  const found = (key: 'tab' | 'panel') => (textOf(value[key]) ? { [key]: textOf(value[key]) } : {})
  if (kind === 'settings') {
    const changeAt = typeof value.changeAt === 'number' ? value.changeAt : undefined
    // The time of a change is kept only together with its id.
    return { kind, ...found('tab'), ...(changeId && { changeId, changeAt }) }
  }
  if (kind === 'explorer') return { kind, ...found('panel'), ...(projectId && { projectId }) }
  if (kind === 'automation') return automationId ? { kind, automationId } : null
  if (kind !== 'task' || !projectId || typeof value.number !== 'number') return null
  return { kind, projectId, number: value.number }
}

/** Buttons for a finished call, such as "Undo" after a changed setting. */
export function toolOutputActions(name: string, output: unknown): ToolAction[] {
  const value = unwrapToolOutput(output)
  if (!isRecord(value) || !Array.isArray(value.targets)) return []
  return value.targets.flatMap((raw): ToolAction[] => {
    const target = readTarget(raw)
    if (!target) return []
    // Undo needs the id of the change as well as a listed tool: set_setting without a changeId
    // gets a 'Show' button instead.
    if (UNDONE.includes(name) && target.kind === 'settings' && target.changeId)
      return [{ kind: 'undo', label: 'Undo', target }]
    return [{ kind: 'show', label: name.startsWith('create_') ? 'Open' : 'Show', target }]
  })
}
