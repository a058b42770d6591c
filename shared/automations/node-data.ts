import { AI_EFFORT_LEVELS } from '../ai-modes.ts'
import { CONDITION_OPERATORS } from '../automation-templates.ts'
import { isValidTaskSizeId, TASK_WORKFLOW_PHASES } from '../task-sizes.ts'
import { isPlainRecord } from '../value-coercers.ts'
import {
  type AutomationNodeType,
  automationNodeTypeLabels,
  FOR_EACH_CONCURRENCY,
  TASK_STEP_OUTCOMES,
} from './node-catalog.ts'

/** Turns a stored value into one that the node can hold; undefined leaves the field out. */
type Rule = (value: unknown) => unknown
/** A field's rule, and what a new node has where that isn't what the rule makes of nothing. */
type Field = readonly [rule: Rule, fresh?: unknown]

const isText = (value: unknown): value is string => typeof value === 'string'
const isTemplate = (value: unknown): value is string => isText(value) && value.includes('{{')
const text =
  (fallback = ''): Rule =>
  value =>
    isText(value) ? value : fallback
const trimmed: Rule = value => (isText(value) ? value.trim() : '')
const filled: Rule = value => (isText(value) && value.trim() ? value : null)
const identifier =
  (fallback: string | null = ''): Rule =>
  value =>
    isText(value) && /^[a-z_]\w*$/i.test(value.trim()) ? value.trim() : fallback
/** A field that is missing altogether gets a name of its own. */
const namedBy =
  (name: string): Rule =>
  value =>
    value === undefined ? name : identifier()(value)
const positive: Rule = value =>
  typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : null
const yes: Rule = value => value === true
const unlessNo: Rule = value => value !== false
const oneOf =
  (values: readonly string[], fallback: string | null = values[0]!): Rule =>
  value =>
    isText(value) && values.includes(value) ? value : fallback
const orTemplate =
  (rule: Rule): Rule =>
  value =>
    isTemplate(value) ? value : rule(value)
const clamped =
  (fallback: number, min: number, max: number): Rule =>
  value =>
    typeof value === 'number' && Number.isFinite(value)
      ? Math.min(max, Math.max(min, Math.floor(value)))
      : fallback
const optional: Rule = value => (isText(value) && value.trim() ? value.trim() : undefined)
const size: Rule = value => (isValidTaskSizeId(value) || isTemplate(value) ? value : '')
const sizeList: Rule = value => [...new Set(Array.isArray(value) ? value.filter(isValidTaskSizeId) : [])]
const stepList: Rule = value =>
  TASK_WORKFLOW_PHASES.filter(step => Array.isArray(value) && value.includes(step))
const customScript: Rule = value => {
  const { name, command, cwd } = isPlainRecord(value) ? value : {}
  return { name: trimmed(name), command: trimmed(command), cwd: trimmed(cwd) }
}
const urgency: Rule = value => oneOf(['low', 'normal', 'high'], 'normal')(value)

const efforts = AI_EFFORT_LEVELS.map(({ value }) => value as string)
const cwdProject: Field = [filled]
const output: Field = [identifier()]
const outputOrNone: Field = [identifier(null)]
const scriptId: Field = [filled]
const taskId: Field = [text()]

const FIELDS: Partial<Record<AutomationNodeType, Readonly<Record<string, Field>>>> = {
  manualTrigger: { icon: [value => (isText(value) && value.trim() ? value.trim() : null)] },
  cronTrigger: { cron: [text(), '0 9 * * *'] },
  scriptStatusTrigger: {
    scriptId,
    status: [oneOf(['idle', 'running', 'succeeded', 'failed', 'stopped'], 'succeeded')],
  },
  aiThreadTrigger: {
    event: [oneOf(['turnFinished', 'turnFailed', 'needsInput'])],
    pending: [oneOf(['any', 'permission', 'question', 'plan', 'agentCall'])],
  },
  taskStatusTrigger: { from: [text()], to: [text()] },
  taskWorkflowTrigger: { steps: [stepList], sizes: [sizeList] },

  runScriptAction: {
    targetKind: [oneOf(['script', 'customScript'])],
    scriptId,
    customScript: [customScript],
  },
  restartScriptAction: { scriptId },
  stopScriptAction: { scriptId },
  sendNotificationAction: {
    title: [text(), 'Automation finished'],
    body: [text()],
    urgency: [urgency, undefined],
    threadVariable: [trimmed, undefined],
  },
  openAction: { targetKind: [oneOf(['url', 'file'])], url: [text()], path: [text()], projectId: cwdProject },
  runShellCommandAction: { command: [text()], projectId: cwdProject, openPane: [yes] },
  gitOperationAction: {
    operation: [oneOf(['commit', 'push', 'pull', 'sync', 'fetch', 'stageAll'])],
    projectId: cwdProject,
    message: [text()],
    autoStageAll: [unlessNo],
  },
  runCommandPaletteCommandAction: { commandId: [filled] },
  setVariableAction: { name: output, value: [text()] },
  branchAction: {
    conditionLeft: [text()],
    conditionOp: [
      oneOf(
        CONDITION_OPERATORS.map(({ value }) => value),
        'truthy',
      ),
    ],
    conditionRight: [text()],
  },
  forEachAction: {
    items: [text()],
    itemVariable: [namedBy('item')],
    indexVariable: [namedBy('')],
    concurrency: [
      orTemplate(clamped(FOR_EACH_CONCURRENCY.fallback, FOR_EACH_CONCURRENCY.min, FOR_EACH_CONCURRENCY.max)),
    ],
    resultVariable: [namedBy('results')],
    failFast: [yes],
  },

  readGitDiffAction: {
    projectId: cwdProject,
    mode: [oneOf(['all', 'staged', 'unstaged'])],
    outputVariable: output,
  },
  readShellOutputAction: {
    command: [text()],
    projectId: cwdProject,
    outputVariable: output,
    timeoutMs: [positive],
  },
  readScriptOutputAction: { scriptId, lineCount: [clamped(200, 1, 5000)], outputVariable: output },
  readFileAction: {
    projectId: cwdProject,
    path: [text()],
    maxBytes: [positive, 65536],
    outputVariable: output,
  },
  writeFileAction: {
    projectId: cwdProject,
    path: [text()],
    content: [text()],
    mode: [oneOf(['createNew', 'overwrite', 'append'])],
    createParentDirs: [unlessNo],
    outputVariable: outputOrNone,
  },
  httpRequestAction: {
    method: [oneOf(['GET', 'POST', 'PUT', 'PATCH', 'DELETE'])],
    url: [text()],
    headers: [text('{}')],
    body: [text()],
    timeoutMs: [positive, 30000],
    failOnError: [yes],
    outputVariable: output,
  },
  graphqlRequestAction: {
    url: [text()],
    headers: [text('{}')],
    query: [text()],
    variables: [text('{}')],
    operationName: [filled],
    timeoutMs: [positive, 30000],
    failOnError: [yes],
    outputVariable: output,
  },
  userDatabaseAction: {
    operation: [oneOf(['select', 'insert', 'update', 'delete'])],
    collection: [text()],
    filter: [text('{}')],
    document: [text('{}')],
    patch: [text('{}')],
    limit: [clamped(100, 1, 1000)],
    outputVariable: output,
  },
  kvStorageAction: {
    operation: [oneOf(['get', 'set', 'delete', 'list'])],
    key: [text()],
    prefix: [text()],
    value: [text('null')],
    outputVariable: output,
  },

  runAiPromptAction: {
    agentId: [text()],
    projectId: cwdProject,
    prompt: [text()],
    model: [filled],
    mode: [orTemplate(oneOf(['agent', 'plan']))],
    effort: [orTemplate(oneOf(efforts, null))],
    speed: [filled],
    permissionMode: [filled],
    extendedContext: [yes],
    target: [oneOf(['local', 'newWorktree', 'path'])],
    cwd: [text()],
    sessionVariable: outputOrNone,
    waitForCompletion: [yes],
    waitThroughInput: [yes],
    timeoutMs: [positive],
    responseVariable: outputOrNone,
    workstream: [optional],
    sliceKey: [optional],
    attachments: [optional],
  },
  waitForAiSessionAction: {
    sessionVariable: output,
    responseVariable: outputOrNone,
    waitThroughInput: [yes],
    timeoutMs: [positive],
  },
  continueAiThreadAction: {
    sessionVariable: output,
    prompt: [text()],
    waitForCompletion: [unlessNo],
    responseVariable: outputOrNone,
    waitThroughInput: [yes],
    timeoutMs: [positive],
    attachments: [optional],
  },
  stopAiSessionAction: { sessionVariable: output },
  runAiStructuredOutputAction: {
    agentId: [text()],
    projectId: cwdProject,
    prompt: [text()],
    model: [filled],
    effort: [oneOf(efforts, null)],
    schema: [text()],
    outputVariable: output,
  },

  readTaskAction: { outputVariable: [identifier(), 'currentTask'], taskId },
  updateTaskAction: {
    title: [text()],
    body: [text()],
    size: [size],
    taskId,
    workstreamProgress: [optional],
  },
  commentTaskAction: { body: [text()], taskId },
  createTaskAction: {
    projectId: [text()],
    title: [text()],
    body: [text()],
    size: [size],
    status: [text()],
    outputVariable: output,
  },
  moveTaskAction: { status: [text()], taskId },
  completeTaskStepAction: { outcome: [orTemplate(oneOf(TASK_STEP_OUTCOMES))], message: [text()] },
}

type NodeData = { label: string; [field: string]: unknown }
const fieldsOf = (type: AutomationNodeType) => Object.entries(FIELDS[type] ?? {})
function build(
  type: AutomationNodeType,
  label: unknown,
  valueOf: (key: string, field: Field) => unknown,
): NodeData {
  const name = isText(label) && label.trim() ? label.trim() : automationNodeTypeLabels[type]
  const values = fieldsOf(type).map(([key, field]) => [key, valueOf(key, field)] as const)
  return { label: name, ...Object.fromEntries(values.filter(([, value]) => value !== undefined)) }
}

export function defaultAutomationNodeData(type: AutomationNodeType): NodeData {
  return build(type, null, (_key, field) => (field.length > 1 ? field[1] : field[0](undefined)))
}
/** Only the fields of the type, each with a value that it can have. */
export function normalizeAutomationNodeData(type: AutomationNodeType, stored: unknown): NodeData {
  const source = isPlainRecord(stored) ? stored : {}
  return build(type, source.label, (key, [rule]) => rule(source[key]))
}
