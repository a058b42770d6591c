/*
 * Lists what each node type must have filled in and reports what a given node lacks. A table maps
 * the type to its requirements, which the lookup at the end filters against the node's data. A
 * requirement either relies on the plain blank test or brings its own predicate, for fields that
 * matter only in combination with others. Types without an entry have no requirements.
 */
import { CONDITION_OPERATORS, isReservedVariableName } from '@shared/automation-templates.ts'
import type { AutomationNodeType } from '@shared/automations/node-catalog.ts'

type Data = Readonly<Record<string, unknown>>
/**
 * `field` names the place the problem is reported at. It is used to read the data only when there
 * is no `fails`, which is why a dotted name such as "customScript.command" needs a predicate.
 */
interface Requirement {
  field: string
  message: string
  /** Otherwise the field must not be blank. */
  fails?: (data: Data) => boolean
}
/**
 * Anything that isn't a string is blank, including a number such as 5, so list fields can't use
 * the default test.
 */
const isBlank = (value: unknown) => typeof value !== 'string' || !value.trim()
/**
 * Leaving out `fails` selects the blank test on the field itself.
 */
const need = (field: string, message: string, fails?: Requirement['fails']): Requirement => ({
  field,
  message,
  fails,
})
const script = (name: string) => need('scriptId', `${name} has no script selected.`)
const session = (type: string) => need('sessionVariable', `${type} has no session variable.`)
const output = (name: string) => need('outputVariable', `${name} has no output variable.`)
/**
 * Returns a predicate for one key of the nested custom script. It can fail only while the target
 * kind is "customScript", and a missing nested object counts as blank instead of throwing.
 */
const customScript = (key: string) => (data: Data) =>
  data.targetKind === 'customScript' && isBlank((data.customScript as Data | undefined)?.[key])

/**
 * A value that is not an array counts as empty, so an unset field is reported too.
 */
const isEmptyList = (value: unknown) => !Array.isArray(value) || !value.length

/**
 * The order within an entry is the order of the reported problems. Alternatives are written as
 * predicates that exclude each other: `openAction` demands a path when the target kind is "file"
 * and a URL otherwise, even when no kind is set. For a user-database delete, the filter must be
 * more than blank or an empty object: "{ }" is reported, while a filter with content between the
 * braces is not. The blank test comes first there, so the pattern is only applied to a string.
 */
const REQUIRED: Partial<Record<AutomationNodeType, readonly Requirement[]>> = {
  cronTrigger: [need('cron', 'Cron trigger is missing a cron expression.')],
  scriptStatusTrigger: [script('Script-status trigger')],
  runScriptAction: [
    need('customScript.command', 'Run-script custom script has no command.', customScript('command')),
    need('customScript.cwd', 'Run-script custom script has no working directory.', customScript('cwd')),
    need(
      'scriptId',
      'runScriptAction has no script selected.',
      data => data.targetKind !== 'customScript' && !data.scriptId,
    ),
  ],
  restartScriptAction: [script('restartScriptAction')],
  stopScriptAction: [script('stopScriptAction')],
  sendNotificationAction: [need('title', 'Notification has no title.')],
  openAction: [
    need('path', 'Open action has no file path.', data => data.targetKind === 'file' && isBlank(data.path)),
    need('url', 'Open action has no URL.', data => data.targetKind !== 'file' && isBlank(data.url)),
  ],
  runShellCommandAction: [need('command', 'Shell action has no command.')],
  runAiPromptAction: [
    need('agentId', 'AI prompt action has no agent selected.'),
    need('prompt', 'AI prompt action has an empty prompt.'),
    need(
      'cwd',
      'AI prompt action targets a directory but has no directory.',
      data => data.target === 'path' && isBlank(data.cwd),
    ),
  ],
  runCommandPaletteCommandAction: [need('commandId', 'Command-palette action has no command selected.')],
  setVariableAction: [need('name', 'Set-variable action has no variable name.')],
  waitForAiSessionAction: [session('waitForAiSessionAction')],
  stopAiSessionAction: [session('stopAiSessionAction')],
  continueAiThreadAction: [
    session('continueAiThreadAction'),
    need('prompt', 'Continue-AI-thread action has an empty prompt.'),
  ],
  runAiStructuredOutputAction: [
    need('agentId', 'Structured-output action has no agent selected.'),
    need('prompt', 'Structured-output action has an empty prompt.'),
    need('schema', 'Structured-output action has no schema.'),
    output('Structured-output action'),
  ],
  branchAction: [
    need('conditionLeft', 'Branch is missing the left-hand operand.'),
    need('conditionRight', 'Branch requires a right-hand operand.', data => {
      const operator = CONDITION_OPERATORS.find(({ value }) => value === data.conditionOp)
      // The right operand is demanded only for a known operator that takes two. An operator not
      // found in the list raises no complaint here.
      return !!operator && !operator.unary && isBlank(data.conditionRight)
    }),
  ],
  forEachAction: [
    need('items', 'For each is missing the items to iterate over.'),
    need('itemVariable', 'For each is missing the item variable.'),
  ],
  readGitDiffAction: [output('readGitDiffAction')],
  readShellOutputAction: [output('readShellOutputAction')],
  readFileAction: [output('readFileAction')],
  readScriptOutputAction: [output('readScriptOutputAction'), script('Read-script-output action')],
  writeFileAction: [need('path', 'Write-file action has no path.')],
  httpRequestAction: [need('url', 'HTTP request action has no URL.'), output('HTTP request action')],
  graphqlRequestAction: [
    need('url', 'GraphQL request action has no URL.'),
    need('query', 'GraphQL request action has no query.'),
    output('GraphQL request action'),
  ],
  userDatabaseAction: [
    need('collection', 'User-database action has no collection.'),
    need(
      'filter',
      'A delete needs a filter naming at least one field (a filter is required).',
      ({ filter, operation }) =>
        operation === 'delete' && (isBlank(filter) || /^\s*\{\s*\}\s*$/.test(filter as string)),
    ),
    output('User-database action'),
  ],
  kvStorageAction: [
    need('key', 'KV-storage action has no key.', data => data.operation !== 'list' && isBlank(data.key)),
    output('KV-storage action'),
  ],
  taskWorkflowTrigger: [
    need('steps', 'Task workflow trigger handles no step.', ({ steps }) => isEmptyList(steps)),
    need('sizes', 'Task workflow trigger handles no size.', ({ sizes }) => isEmptyList(sizes)),
  ],
  readTaskAction: [need('outputVariable', 'Read task is missing its output variable.')],
  commentTaskAction: [need('body', 'Comment on task has no comment.')],
  createTaskAction: [
    need('projectId', 'Create task has no project.'),
    need('title', 'Create task has no title.'),
  ],
  moveTaskAction: [need('status', 'Move task has no status.')],
}

/**
 * Returns the problems in table order, with a reserved variable name last. An empty array means
 * that nothing was found.
 */
export function findMissingFields(
  type: AutomationNodeType,
  data: Data,
): { field: string; message: string }[] {
  // `filter` creates a new array, so the push further down leaves the shared table untouched.
  const missing = (REQUIRED[type] ?? []).filter(({ fails, field }) =>
    fails ? fails(data) : isBlank(data[field]),
  )
  // The name is trimmed before the test, so " env " is caught just like "env". This applies to the
  // set-variable node alone, whose variable name is in `name`.
  const name = type === 'setVariableAction' && typeof data.name === 'string' ? data.name.trim() : ''
  if (isReservedVariableName(name))
    missing.push({ field: 'name', message: `"${name}" is a reserved system variable name.` })
  // Drops the predicate, so callers get only the field and its message.
  return missing.map(({ field, message }) => ({ field, message }))
}
