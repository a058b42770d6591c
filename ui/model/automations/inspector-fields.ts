import { AI_EFFORT_LEVELS } from '@shared/ai-modes.ts'
import { CONDITION_OPERATORS } from '@shared/automation-templates.ts'
import { type AutomationNodeType, FOR_EACH_CONCURRENCY } from '@shared/automations/node-catalog.ts'

type Data = Readonly<Record<string, unknown>>
export interface FieldOption {
  label: string
  value: string
}
interface FieldBase {
  key: string
  label: string
  hint?: string
  help?: string | ((data: Data) => string)
  placeholder?: string
  /** Left out, the field is always there. What is hidden keeps its value. */
  shown?: (data: Data) => boolean
  /** Only where the run has this variable. */
  needs?: string
  /** Only where it doesn't. */
  lacks?: string
}
/** How one value of a node is edited. */
export type InspectorField =
  | (FieldBase & {
      kind: 'text'
      rows?: number
      /** It is taken as it stands; elsewhere templates can be written. */
      plain?: boolean
      /** The whole text is an expression. */
      expression?: (data: Data) => boolean
      /** What an emptied field holds. */
      empty?: null
    })
  | (FieldBase & { kind: 'variable'; empty?: null })
  | (FieldBase & {
      kind: 'select'
      options: readonly FieldOption[]
      empty?: null
      /** Something else can be typed, such as a template. */
      creatable?: boolean
    })
  | (FieldBase & { kind: 'agent'; creatable?: boolean })
  /** Several can be chosen; without options the sizes of tasks. */
  | (FieldBase & { kind: 'several'; options?: readonly FieldOption[] })
  | (FieldBase & { kind: 'number'; min: number; max?: number; step?: number; fallback: number | null })
  | (FieldBase & { kind: 'switch'; isOn?: (value: unknown) => boolean })
  | (FieldBase & {
      kind: 'command' | 'cron' | 'customScript' | 'icon' | 'project' | 'script' | 'size'
    })

const options = (labels: Readonly<Record<string, string>>): FieldOption[] =>
  Object.entries(labels).map(([value, label]) => ({ label, value }))
const bare = (...values: string[]): FieldOption[] => values.map(value => ({ label: value, value }))
const is =
  (key: string, ...values: unknown[]) =>
  (data: Data): boolean =>
    values.includes(data[key])
const isNot =
  (key: string, value: unknown) =>
  (data: Data): boolean =>
    data[key] !== value

const OPTIONAL = 'Optional'
const project: InspectorField = { key: 'projectId', label: 'Project', kind: 'project' }
const script = (label = 'Script'): InspectorField => ({
  key: 'scriptId',
  label,
  kind: 'script',
  placeholder: 'Script',
})
const output = (example: string, help?: string): InspectorField => ({
  key: 'outputVariable',
  label: 'Output variable',
  kind: 'variable',
  placeholder: `e.g. ${example}`,
  help,
})
const timeout = (placeholder: string, shown?: FieldBase['shown']): InspectorField => ({
  key: 'timeoutMs',
  label: 'Timeout (ms)',
  hint: OPTIONAL,
  kind: 'number',
  min: 0,
  step: 1000,
  fallback: null,
  placeholder,
  shown,
})
const waitFields = (shown?: FieldBase['shown']): InspectorField[] => [
  { key: 'waitThroughInput', label: 'Keep waiting when the agent needs input', kind: 'switch', shown },
  timeout('60000', shown),
]
const response = (shown?: FieldBase['shown']): InspectorField => ({
  key: 'responseVariable',
  label: 'Response variable',
  hint: OPTIONAL,
  kind: 'variable',
  empty: null,
  placeholder: 'e.g. reply',
  help: "Receives the assistant's text reply once the turn completes.",
  shown,
})
const session = (help: string): InspectorField => ({
  key: 'sessionVariable',
  label: 'Session variable',
  kind: 'variable',
  placeholder: 'e.g. mySession',
  help,
})
const SESSION_HELP = 'Variable holding the session reference (set by the AI prompt node) or a thread id.'
const effort: Extract<InspectorField, { kind: 'select' }> = {
  key: 'effort',
  label: 'Reasoning effort',
  kind: 'select',
  empty: null,
  options: [{ label: 'Default', value: '' }, ...AI_EFFORT_LEVELS],
}
const model: InspectorField = {
  key: 'model',
  label: 'Model',
  hint: OPTIONAL,
  kind: 'text',
  empty: null,
  placeholder: 'Agent default',
}
const headers: InspectorField = {
  key: 'headers',
  label: 'Headers JSON',
  kind: 'text',
  rows: 3,
  placeholder: '{ "Authorization": "Bearer {{ token }}" }',
  help: 'JSON object. Values are sent as strings.',
}
const attachments = (placeholder?: string): InspectorField => ({
  key: 'attachments',
  label: 'Attachments',
  hint: OPTIONAL,
  kind: 'text',
  placeholder,
})
const failOnError: InspectorField = { key: 'failOnError', label: 'Fail run on non-2xx', kind: 'switch' }
const TEMPLATES = 'Supports {{ var }} templates.'
const path = (placeholder: string, shown?: FieldBase['shown']): InspectorField => ({
  key: 'path',
  label: 'Path',
  kind: 'text',
  placeholder,
  help: `Relative to the project root. ${TEMPLATES}`,
  shown,
})
const taskId: InspectorField = {
  key: 'taskId',
  label: 'Task id',
  hint: OPTIONAL,
  kind: 'text',
  placeholder: '{{ task.id }}',
}
const text = (
  key: string,
  label: string,
  more: Partial<FieldBase> & { rows?: number; plain?: boolean; expression?: (data: Data) => boolean } = {},
): InspectorField => ({
  key,
  label,
  kind: 'text',
  ...more,
})
const whole = (value: unknown) => value !== false

const status = 'Optional: status id or label, any by default'
const FIELDS: Partial<Record<AutomationNodeType, readonly InspectorField[]>> = {
  manualTrigger: [{ key: 'icon', label: 'Icon', kind: 'icon' }],
  cronTrigger: [{ key: 'cron', label: 'Cron', kind: 'cron', placeholder: '0 9 * * MON-FRI' }],
  scriptStatusTrigger: [
    script(),
    {
      key: 'status',
      label: 'Status',
      kind: 'select',
      options: bare('idle', 'running', 'succeeded', 'failed', 'stopped'),
    },
  ],
  aiThreadTrigger: [
    {
      key: 'event',
      label: 'Event',
      kind: 'select',
      options: options({
        turnFinished: 'Turn finished',
        turnFailed: 'Turn failed or stopped',
        needsInput: 'Waiting for input',
      }),
    },
    {
      key: 'pending',
      label: 'Waiting for',
      kind: 'select',
      shown: is('event', 'needsInput'),
      options: options({
        any: 'Any input',
        permission: 'Permission',
        question: 'Question',
        plan: 'Plan',
        agentCall: 'Agent call',
      }),
    },
  ],
  taskWorkflowTrigger: [
    {
      key: 'steps',
      label: 'Steps',
      kind: 'several',
      options: options({ planning: 'Planning', implementation: 'Implementation', review: 'Review' }),
    },
    { key: 'sizes', label: 'Sizes', kind: 'several' },
  ],
  taskStatusTrigger: [text('from', 'From', { hint: status }), text('to', 'To', { hint: status })],

  runScriptAction: [
    {
      key: 'targetKind',
      label: 'Target',
      kind: 'select',
      options: options({ script: 'Scripts', customScript: 'Custom Scripts' }),
    },
    { ...script(), shown: isNot('targetKind', 'customScript') },
    {
      key: 'customScript',
      label: 'Custom script',
      kind: 'customScript',
      shown: is('targetKind', 'customScript'),
    },
  ],
  restartScriptAction: [script('Script to restart')],
  stopScriptAction: [script('Script to stop')],
  runShellCommandAction: [
    text('command', 'Command', { placeholder: 'pnpm test' }),
    project,
    { key: 'openPane', label: 'Open pane', kind: 'switch' },
  ],
  sendNotificationAction: [
    text('title', 'Title', { placeholder: 'Automation finished' }),
    text('body', 'Body', { hint: OPTIONAL, placeholder: 'Optional details' }),
    {
      key: 'urgency',
      label: 'Urgency',
      kind: 'select',
      options: options({ low: 'Low', normal: 'Normal', high: 'High' }),
    },
  ],
  openAction: [
    { key: 'targetKind', label: 'Target', kind: 'select', options: options({ url: 'URL', file: 'File' }) },
    text('url', 'URL', {
      shown: is('targetKind', 'url'),
      placeholder: 'https://example.com',
      help: 'Supports {{ var }} templates and any OS-handled URL scheme.',
    }),
    { ...project, shown: isNot('targetKind', 'url') },
    text('path', 'Path', {
      shown: isNot('targetKind', 'url'),
      placeholder: 'README.md or /Users/me/report.pdf',
      help: `Relative to the project root, absolute, or file://. ${TEMPLATES}`,
    }),
  ],
  gitOperationAction: [
    {
      key: 'operation',
      label: 'Operation',
      kind: 'select',
      options: options({
        commit: 'Commit',
        push: 'Push',
        pull: 'Pull',
        sync: 'Sync (pull then push)',
        fetch: 'Fetch',
        stageAll: 'Stage all changes',
      }),
    },
    project,
    text('message', 'Commit message', {
      shown: is('operation', 'commit'),
      placeholder: 'chore: automation commit',
    }),
    {
      key: 'autoStageAll',
      label: 'Auto-stage all changes',
      kind: 'switch',
      isOn: whole,
      shown: is('operation', 'commit'),
    },
  ],
  runCommandPaletteCommandAction: [
    { key: 'commandId', label: 'Command', kind: 'command', placeholder: 'Pick a command' },
  ],
  setVariableAction: [
    {
      key: 'name',
      label: 'Variable name',
      kind: 'variable',
      placeholder: 'e.g. result',
      help: 'Letters, digits, underscores. Other nodes read it via {{ name }}.',
    },
    text('value', 'Value', {
      rows: 3,
      placeholder: 'Hello {{ name }}',
      help: "Plain text or {{ expression }}, e.g. {{ currentProject.aiThreads.filter(t, t.status == 'idle') }}.",
    }),
  ],
  branchAction: [
    text('conditionLeft', 'Left', {
      expression: is('conditionOp', 'expression'),
      placeholder: '{{ result.severity }}',
      help: 'Plain text or {{ expression }}. The Expression operator takes a CEL expression, with or without {{ }}.',
    }),
    { key: 'conditionOp', label: 'Operator', kind: 'select', options: CONDITION_OPERATORS },
    text('conditionRight', 'Right', {
      placeholder: 'real',
      help: 'Plain text or {{ expression }}.',
      shown: ({ conditionOp }) => !CONDITION_OPERATORS.find(({ value }) => value === conditionOp)?.unary,
    }),
  ],
  forEachAction: [
    text('items', 'Items', {
      placeholder: '{{ items }}',
      help: 'A JSON array, or {{ expression }} returning a list, e.g. {{ currentProject.aiThreads }}.',
    }),
    { key: 'itemVariable', label: 'Item variable', kind: 'variable', placeholder: 'e.g. item' },
    {
      key: 'indexVariable',
      label: 'Index variable',
      hint: OPTIONAL,
      kind: 'variable',
      placeholder: 'e.g. index',
    },
    { key: 'concurrency', label: 'Concurrency', kind: 'number', ...FOR_EACH_CONCURRENCY, step: 1 },
    { key: 'resultVariable', label: 'Result variable', kind: 'variable', placeholder: 'e.g. results' },
    { key: 'failFast', label: 'Stop on first failure', kind: 'switch' },
  ],

  runAiPromptAction: [
    { key: 'agentId', label: 'Agent', kind: 'agent', creatable: true, placeholder: 'Pick an agent' },
    { ...project, shown: isNot('target', 'path') },
    text('prompt', 'Prompt', { rows: 4, placeholder: 'Describe what the agent should do…' }),
    {
      key: 'mode',
      label: 'Mode',
      kind: 'select',
      creatable: true,
      options: options({ agent: 'Agent', plan: 'Plan' }),
    },
    {
      key: 'target',
      label: 'Target',
      kind: 'select',
      options: options({ local: 'Local', newWorktree: 'New worktree', path: 'Directory' }),
    },
    text('cwd', 'Directory', { shown: is('target', 'path'), placeholder: '/path/to/checkout' }),
    { ...effort, creatable: true },
    {
      key: 'speed',
      label: 'Speed',
      kind: 'select',
      creatable: true,
      empty: null,
      options: options({ '': 'Standard', fast: 'Fast' }),
    },
    model,
    {
      key: 'permissionMode',
      label: 'Permission mode',
      hint: OPTIONAL,
      kind: 'text',
      empty: null,
      placeholder: 'Agent default',
    },
    { ...attachments('{{task.attachments}}'), needs: 'task' },
    { ...attachments(), lacks: 'task' },
    { ...text('workstream', 'Workstream', { hint: OPTIONAL }), needs: 'task' },
    {
      ...session('Capture the AI session reference for downstream wait/continue/stop nodes.'),
      hint: OPTIONAL,
      empty: null,
    } as InspectorField,
    { key: 'waitForCompletion', label: 'Wait for completion', kind: 'switch' },
    ...waitFields(is('waitForCompletion', true)),
    response(is('waitForCompletion', true)),
  ],
  runAiStructuredOutputAction: [
    { key: 'agentId', label: 'Agent', kind: 'agent', placeholder: 'Pick an agent' },
    project,
    text('prompt', 'Prompt', { rows: 4, placeholder: 'Classify this output: {{ log }}' }),
    text('schema', 'JSON Schema (Draft 7)', {
      plain: true,
      rows: 6,
      placeholder: '{ "type": "object", "properties": { "category": { "type": "string" } } }',
      help: "Restricts the assistant's reply. Empty = any JSON object.",
    }),
    output('verdict', 'Parsed JSON lands here, e.g. {{ verdict.category }}.'),
    effort,
    { ...model, plain: true } as InspectorField,
  ],
  continueAiThreadAction: [
    session(SESSION_HELP),
    text('prompt', 'Prompt', { rows: 3, placeholder: 'Now write tests for {{ feature }}…' }),
    attachments(),
    { key: 'waitForCompletion', label: 'Wait for completion', kind: 'switch', isOn: whole },
    ...waitFields(isNot('waitForCompletion', false)),
    response(isNot('waitForCompletion', false)),
  ],
  waitForAiSessionAction: [session(SESSION_HELP), response(), ...waitFields()],
  stopAiSessionAction: [session('Variable holding the session reference to abort.')],

  readGitDiffAction: [
    project,
    {
      key: 'mode',
      label: 'Mode',
      kind: 'select',
      options: options({ all: 'All (staged + unstaged)', staged: 'Staged only', unstaged: 'Unstaged only' }),
    },
    output('diff'),
  ],
  readShellOutputAction: [
    text('command', 'Command', { placeholder: 'git log --oneline -10' }),
    project,
    output('log', 'Receives { stdout, stderr, exitCode }.'),
    timeout('30000'),
  ],
  readScriptOutputAction: [
    script(),
    {
      key: 'lineCount',
      label: 'Lines to capture',
      kind: 'number',
      min: 1,
      max: 5000,
      step: 50,
      fallback: 200,
    },
    output('scriptLog'),
  ],
  readFileAction: [
    project,
    path('package.json'),
    {
      key: 'maxBytes',
      label: 'Max bytes',
      hint: OPTIONAL,
      kind: 'number',
      min: 0,
      step: 4096,
      fallback: null,
      placeholder: '65536',
      help: 'Read is truncated past this length.',
    },
    output('fileContent'),
  ],
  writeFileAction: [
    project,
    path('notes/output.txt'),
    {
      key: 'mode',
      label: 'Mode',
      kind: 'select',
      options: options({ createNew: 'Create new', overwrite: 'Overwrite', append: 'Append' }),
    },
    { key: 'createParentDirs', label: 'Create parent folders', kind: 'switch', isOn: whole },
    text('content', 'Content', {
      rows: 5,
      placeholder: 'Generated by automation',
      help: 'Plain text or {{ otherVar }} templates.',
    }),
    {
      key: 'outputVariable',
      label: 'Result variable',
      hint: OPTIONAL,
      kind: 'variable',
      empty: null,
      placeholder: 'e.g. writtenFile',
      help: 'Receives { path, bytes, mode }.',
    },
  ],
  httpRequestAction: [
    {
      key: 'method',
      label: 'Method',
      kind: 'select',
      options: bare('GET', 'POST', 'PUT', 'PATCH', 'DELETE'),
    },
    text('url', 'URL', { placeholder: 'https://api.example.com/items', help: TEMPLATES }),
    headers,
    text('body', 'Body', {
      hint: OPTIONAL,
      rows: 4,
      placeholder: '{ "name": "{{ name }}" }',
      help: TEMPLATES,
    }),
    failOnError,
    timeout('30000'),
    output('response', 'Receives { ok, status, headers, body, json, error }.'),
  ],
  graphqlRequestAction: [
    text('url', 'URL', { placeholder: 'https://api.example.com/graphql', help: TEMPLATES }),
    text('query', 'Query', {
      rows: 6,
      placeholder: 'query Viewer { viewer { login } }',
      help: 'GraphQL query or mutation. Supports templates.',
    }),
    text('variables', 'Variables JSON', {
      rows: 3,
      placeholder: '{ "id": "{{ itemId }}" }',
      help: 'JSON object. Supports templates.',
    }),
    headers,
    {
      key: 'operationName',
      label: 'Operation name',
      hint: OPTIONAL,
      kind: 'text',
      empty: null,
      placeholder: 'Viewer',
    },
    failOnError,
    timeout('30000'),
    output('gql', 'Receives { ok, status, headers, body, json, error }.'),
  ],
  userDatabaseAction: [
    {
      key: 'operation',
      label: 'Operation',
      kind: 'select',
      options: options({ select: 'Select', insert: 'Insert', update: 'Update', delete: 'Delete' }),
    },
    text('collection', 'Collection', { placeholder: 'users', help: TEMPLATES }),
    text('filter', 'Filter JSON', {
      rows: 3,
      placeholder: '{ "email": "{{ email }}" }',
      help: ({ operation }) =>
        operation === 'delete'
          ? 'Required: a delete without a filter is refused.'
          : 'Exact-match object with dotted-path support.',
    }),
    text('document', 'Document JSON', {
      rows: 4,
      placeholder: '{ "name": "Ada" }',
      shown: is('operation', 'insert'),
    }),
    text('patch', 'Patch JSON', {
      rows: 4,
      placeholder: '{ "active": true }',
      shown: is('operation', 'update'),
    }),
    { key: 'limit', label: 'Limit', kind: 'number', min: 1, max: 1000, fallback: 1 },
    output('docs'),
  ],
  kvStorageAction: [
    {
      key: 'operation',
      label: 'Operation',
      kind: 'select',
      options: options({ get: 'Get', set: 'Set', delete: 'Delete', list: 'List' }),
    },
    text('prefix', 'Prefix', {
      hint: OPTIONAL,
      placeholder: 'profile:',
      help: TEMPLATES,
      shown: is('operation', 'list'),
    }),
    text('key', 'Key', {
      placeholder: 'profile:current',
      help: TEMPLATES,
      shown: isNot('operation', 'list'),
    }),
    text('value', 'Value JSON', {
      rows: 4,
      placeholder: '{ "theme": "dark" }',
      help: 'Supports templates.',
      shown: is('operation', 'set'),
    }),
    output('storedValue'),
  ],

  readTaskAction: [taskId, output('currentTask')],
  updateTaskAction: [
    taskId,
    text('title', 'Title', { hint: OPTIONAL }),
    text('body', 'Body', { hint: OPTIONAL, rows: 3 }),
    text('workstreamProgress', 'Workstream progress', { hint: OPTIONAL }),
    { key: 'size', label: 'Size', kind: 'size', placeholder: 'Unchanged' },
  ],
  commentTaskAction: [taskId, text('body', 'Comment', { rows: 3 })],
  createTaskAction: [
    text('projectId', 'Project id', { placeholder: '{{ currentProject.id }}' }),
    text('title', 'Title'),
    text('body', 'Body', { hint: OPTIONAL, rows: 3 }),
    text('status', 'Status', { hint: 'Optional: id or label, Backlog by default' }),
    { key: 'size', label: 'Size', kind: 'size', placeholder: 'No size' },
    { ...output('newTask'), hint: OPTIONAL },
  ],
  moveTaskAction: [
    taskId,
    text('status', 'Status', { hint: 'Id or label. A move into an AI column starts its step.' }),
  ],
  completeTaskStepAction: [
    {
      key: 'outcome',
      label: 'Outcome',
      kind: 'select',
      options: options({ success: 'Success', changesRequested: 'Changes requested', failed: 'Failed' }),
    },
    text('message', 'Message', { hint: OPTIONAL }),
  ],
}

/** What can be set for a node as it is now. */
export function listInspectorFields(
  type: AutomationNodeType,
  data: Data,
  hasVariable: (name: string) => boolean,
): InspectorField[] {
  return (FIELDS[type] ?? []).filter(
    ({ lacks, needs, shown }) =>
      (!shown || shown(data)) && (!needs || hasVariable(needs)) && (!lacks || !hasVariable(lacks)),
  )
}
export function fieldValue(data: Data, key: string): unknown {
  const [first = '', inner] = key.split('.')
  return inner ? (data[first] as Data | undefined)?.[inner] : data[first]
}
export function withFieldValue(data: Data, key: string, value: unknown): Record<string, unknown> {
  const [first = '', inner] = key.split('.')
  return { ...data, [first]: inner ? { ...(data[first] as Data), [inner]: value } : value }
}
export const CRON_PRESETS: readonly FieldOption[] = [
  { label: 'Every 5 minutes', value: '*/5 * * * *' },
  { label: 'Hourly', value: '@hourly' },
  { label: 'Daily at 9:00', value: '0 9 * * *' },
  { label: 'Weekdays at 9:00', value: '0 9 * * MON-FRI' },
  { label: 'Weekly on Monday', value: '0 9 * * MON' },
  { label: 'Monthly on the 1st', value: '0 9 1 * *' },
]
