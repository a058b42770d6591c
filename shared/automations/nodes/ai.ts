/*
 * Defines the nodes that start, await, continue and stop AI sessions, and the one that asks for a
 * single structured answer. The functions at the top build fields that several nodes share, so a
 * change there reaches each of these nodes. Sessions link the nodes: the prompt node writes a
 * session variable, and the wait, continue and stop nodes take one. Settings for waiting are shown
 * only while the node waits, except in the wait node, which has no switch for it.
 */
import { AI_EFFORT_LEVELS } from '../../ai-modes.ts'
import { defineNodes, isBlank } from './define-nodes.ts'
import {
  is,
  isNot,
  type NodeField,
  type NodeValues,
  offSwitch,
  onSwitch,
  OPTIONAL,
  options,
  optionalText,
  output,
  project,
  select,
  text,
  timeout,
  variable,
} from './field.ts'
import { anyText, filled, trimmedOrAbsent } from './rules.ts'

/**
 * Decides from the node's current data whether a field is shown. The functions below take it as an
 * option, because the same field depends on a switch in one node and on nothing in another.
 */
type Shown = (data: NodeValues) => boolean

/**
 * Each node passes its own message for a missing agent. `creatable` stays undefined unless it is
 * given.
 */
const agent = (missing: string, creatable?: true): NodeField => ({
  kind: 'agent',
  label: 'Agent',
  rule: anyText(),
  creatable,
  placeholder: 'Pick an agent',
  missing,
})
const waitThroughInput = (shown?: Shown) =>
  offSwitch('Keep waiting when the agent needs input', {
    shown,
    help: 'The time limit then begins anew with your answer. Without one, the step always waits for you.',
  })
/**
 * The prompt, wait and continue nodes share this default, so changing it here changes all three.
 */
const timeoutMs = (shown?: Shown) => timeout('60000', { shown })
/**
 * A node that uses this field must also name it in `gives`, or the catalog's test fails.
 */
const responseVariable = (shown?: Shown) =>
  variable('Response variable', {
    hint: OPTIONAL,
    empty: null,
    placeholder: 'e.g. reply',
    help: "Receives the assistant's text reply once the turn completes.",
    shown,
  })
const SESSION = { placeholder: 'e.g. mySession' }
/**
 * For nodes that use an existing session. `isSession` exempts the field from the test that asks
 * for an entry in `gives`. The prompt node writes the variable instead, so it defines its own
 * field without the flag and describes it there. `type` must be the node's own name, as it begins
 * the error message.
 */
const session = (type: string, help: string) =>
  variable('Session variable', {
    ...SESSION,
    help,
    isSession: true,
    missing: `${type} has no session variable.`,
  })
const SESSION_HELP = 'Variable holding the session reference (set by the AI prompt node) or a thread id.'
/**
 * The empty value in front leaves the effort to the default, so it isn't one of the
 * AI_EFFORT_LEVELS.
 */
const effort = (creatable?: true) =>
  select('Reasoning effort', [{ label: 'Default', value: '' }, ...AI_EFFORT_LEVELS], {
    empty: null,
    creatable,
  })
/**
 * Only the structured output node passes `plain`; the prompt node leaves it undefined.
 */
const model = (plain?: true) =>
  text('Model', { hint: OPTIONAL, empty: null, placeholder: 'Agent default', plain })
const WAIT_HELP = 'If the agent asks you something, the next step begins only after your answer.'
/**
 * For the prompt node, whose switch is off by default.
 */
const isWaiting = is('waitForCompletion', true)
/**
 * For the continue node, whose switch is on by default. It compares with false instead of true, so
 * that data without a value for the switch counts as waiting.
 */
const isWaitingUsually = isNot('waitForCompletion', false)

/**
 * The keys are the node types that graphs contain. After renaming one, isKnownAutomationNodeType
 * no longer accepts nodes with the old name. The ending "Action" puts a node into
 * AUTOMATION_ACTION_TYPES. `stored` sets the order in which the data is built, and fields that it
 * leaves out follow: for the structured output node these are `schema` and `outputVariable`, after
 * `effort`.
 */
export const aiNodes = defineNodes({
  runAiPromptAction: {
    label: 'Run AI prompt',
    icon: 'sparkles',
    description: 'Create a persistent AI thread and send a prompt in the background.',
    changesFolder: true,
    fields: {
      agentId: agent('AI prompt action has no agent selected.', true),
      projectId: project({ shown: isNot('target', 'path') }),
      prompt: text('Prompt', {
        rows: 4,
        placeholder: 'Describe what the agent should do…',
        missing: 'AI prompt action has an empty prompt.',
      }),
      mode: select('Mode', options({ agent: 'Agent', plan: 'Plan' }), { creatable: true }),
      target: select('Target', options({ local: 'Local', newWorktree: 'New worktree', path: 'Directory' })),
      cwd: text('Directory', { shown: is('target', 'path'), placeholder: '/path/to/checkout' }),
      effort: effort(true),
      speed: select('Speed', options({ '': 'Standard', fast: 'Fast' }), {
        creatable: true,
        empty: null,
        rule: filled,
      }),
      model: model(),
      permissionMode: text('Permission mode', { hint: OPTIONAL, empty: null, placeholder: 'Agent default' }),
      attachments: optionalText('Attachments', {
        placeholder: hasVariable => (hasVariable('task') ? '{{task.attachments}}' : undefined),
      }),
      workstream: optionalText('Workstream', { needs: 'task' }),
      extendedContext: offSwitch('Extended context'),
      sliceKey: { kind: 'kept', label: 'Slice', rule: trimmedOrAbsent },
      sessionVariable: variable('Session variable', {
        ...SESSION,
        hint: OPTIONAL,
        empty: null,
        help: 'Capture the AI session reference for downstream wait/continue/stop nodes.',
      }),
      waitForCompletion: offSwitch('Wait for completion', { help: WAIT_HELP }),
      waitThroughInput: waitThroughInput(isWaiting),
      timeoutMs: timeoutMs(isWaiting),
      responseVariable: responseVariable(isWaiting),
    },
    stored: [
      'agentId',
      'projectId',
      'prompt',
      'model',
      'mode',
      'effort',
      'speed',
      'permissionMode',
      'extendedContext',
      'target',
      'cwd',
      'sessionVariable',
      'waitForCompletion',
      'waitThroughInput',
      'timeoutMs',
      'responseVariable',
      'workstream',
      'sliceKey',
      'attachments',
    ],
    gives: { responseVariable: 'AI response', sessionVariable: 'AI session reference' },
    checks: [
      {
        field: 'cwd',
        message: 'AI prompt action targets a directory but has no directory.',
        // The directory can't simply be required, because it is needed for one target only: a
        // blank one passes with "local" and fails with "path".
        fails: ({ cwd, target }) => target === 'path' && isBlank(cwd),
      },
    ],
  },
  runAiStructuredOutputAction: {
    label: 'AI structured output',
    icon: 'braces',
    description: 'One-shot AI request returning JSON matching a schema, captured into a variable.',
    fields: {
      agentId: agent('Structured-output action has no agent selected.'),
      projectId: project(),
      prompt: text('Prompt', {
        rows: 4,
        placeholder: 'Classify this output: {{ log }}',
        missing: 'Structured-output action has an empty prompt.',
      }),
      schema: text('JSON Schema (Draft 7)', {
        plain: true,
        rows: 6,
        placeholder: '{ "type": "object", "properties": { "category": { "type": "string" } } }',
        help: "Restricts the assistant's reply. Empty = any JSON object.",
        missing: 'Structured-output action has no schema.',
      }),
      outputVariable: output('verdict', {
        help: 'Parsed JSON lands here, e.g. {{ verdict.category }}.',
        missing: 'Structured-output action has no output variable.',
      }),
      effort: effort(),
      model: model(true),
    },
    stored: ['agentId', 'projectId', 'prompt', 'model', 'effort'],
    gives: { outputVariable: 'Structured AI output' },
  },
  waitForAiSessionAction: {
    label: 'Wait for AI session',
    icon: 'hourglass',
    description: 'Block until a referenced AI session finishes its current turn.',
    changesNothing: true,
    fields: {
      sessionVariable: session('waitForAiSessionAction', SESSION_HELP),
      responseVariable: responseVariable(),
      waitThroughInput: waitThroughInput(),
      timeoutMs: timeoutMs(),
    },
    gives: { responseVariable: 'AI response' },
  },
  continueAiThreadAction: {
    label: 'Continue AI thread',
    icon: 'message-circle-plus',
    description: 'Send a follow-up prompt to an existing AI thread.',
    changesFolder: true,
    fields: {
      sessionVariable: session('continueAiThreadAction', SESSION_HELP),
      prompt: text('Prompt', {
        rows: 3,
        placeholder: 'Now write tests for {{ feature }}…',
        missing: 'Continue-AI-thread action has an empty prompt.',
      }),
      attachments: optionalText('Attachments'),
      waitForCompletion: onSwitch('Wait for completion', { help: WAIT_HELP }),
      waitThroughInput: waitThroughInput(isWaitingUsually),
      timeoutMs: timeoutMs(isWaitingUsually),
      responseVariable: responseVariable(isWaitingUsually),
    },
    stored: [
      'sessionVariable',
      'prompt',
      'waitForCompletion',
      'responseVariable',
      'waitThroughInput',
      'timeoutMs',
    ],
    gives: { responseVariable: 'AI response' },
  },
  stopAiSessionAction: {
    label: 'Stop AI session',
    icon: 'circle-stop',
    description: 'Abort a streaming AI session.',
    fields: {
      sessionVariable: session('stopAiSessionAction', 'Variable holding the session reference to abort.'),
    },
  },
})
