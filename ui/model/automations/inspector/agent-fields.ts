/*
 * Describes the inspector inputs for nodes that start, continue, wait for or stop AI sessions.
 * Small factories and constants hold the entries that several nodes share, and each node adjusts
 * its copy by spreading it and overriding properties. The waiting options and the response
 * variable take a visibility condition as an argument, so one definition serves nodes that may
 * wait as well as the node that always does.
 */
import { AI_EFFORT_LEVELS } from '@shared/ai-modes.ts'
import {
  type FieldBase,
  type InspectorField,
  type InspectorFields,
  is,
  isNot,
  OPTIONAL,
  options,
  output,
  project,
  text,
  timeout,
  whole,
} from './field.ts'

/**
 * Both entries get the same condition and so appear and disappear together; without one they are
 * permanently visible. The 60000 is placeholder text only: an empty timeout falls back to null, as
 * set in `timeout`.
 */
const waitFields = (shown?: FieldBase['shown']): InspectorField[] => [
  { key: 'waitThroughInput', label: 'Keep waiting when the agent needs input', kind: 'switch', shown },
  timeout('60000', shown),
]
/**
 * `empty: null` means that clearing the name stores null rather than an empty text.
 */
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
/**
 * The field is mandatory in appearance by default; the prompt node adds the optional hint itself,
 * because there the variable is written and not read.
 */
const session = (help: string): InspectorField => ({
  key: 'sessionVariable',
  label: 'Session variable',
  kind: 'variable',
  placeholder: 'e.g. mySession',
  help,
})
const SESSION_HELP = 'Variable holding the session reference (set by the AI prompt node) or a thread id.'
/**
 * The narrow type fixes the kind to select, so the prompt node can spread this and add `creatable`
 * without a cast.
 */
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
/**
 * Called without an argument, the field simply has no placeholder.
 */
const attachments = (placeholder?: string): InspectorField => ({
  key: 'attachments',
  label: 'Attachments',
  hint: OPTIONAL,
  kind: 'text',
  placeholder,
})

/**
 * Conditions on `waitForCompletion` differ on purpose between two nodes. When starting a prompt, a
 * missing value counts as not waiting, since `is` demands true. When continuing a thread, a
 * missing value counts as waiting: `isNot` hides the dependent fields only for false, and `whole`
 * shows the switch as on. Each switch must agree with the conditions of its dependents. The two
 * attachment entries share one key and exclude each other through `needs` and `lacks`, so a run
 * has one of them depending on the `task` variable. Overrides come after the spread, otherwise the
 * shared values would win.
 */
export const agentFields: InspectorFields = {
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
}
