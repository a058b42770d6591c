/*
 * Describes, as plain data, which inputs the inspector offers for nodes that run scripts and
 * commands, notify, open things, use Git, set variables, branch or loop. The helpers from
 * `field.ts` build the repeated entries and the predicates that decide visibility. Those
 * predicates read sibling values from the same node data, so the key given to `is` or `isNot` has
 * to match the key of the field that controls it. Nothing is validated here; the entries carry
 * only keys, labels, kinds and hints.
 */
import { CONDITION_OPERATORS } from '@shared/automation-templates.ts'
import { FOR_EACH_CONCURRENCY } from '@shared/automations/node-catalog.ts'
import {
  type InspectorFields,
  is,
  isNot,
  OPTIONAL,
  options,
  project,
  script,
  TEMPLATES,
  text,
  whole,
} from './field.ts'

/**
 * Paired conditions split one choice between two inputs. In `runScriptAction`, a `targetKind` that
 * is not set yet still shows the script picker, because `isNot` accepts anything but
 * "customScript"; the custom script editor needs the exact value. `openAction` works the same way:
 * without a target kind, the project and path appear and the URL stays hidden. `autoStageAll` uses
 * `whole`, so a missing value reads as on and only an explicit false reads as off. Shared entries
 * such as `project` are spread into a new object before a condition is added, which leaves the
 * constant unchanged for the other nodes that use it.
 */
export const actionFields: InspectorFields = {
  runScriptAction: [
    {
      key: 'targetKind',
      label: 'Target',
      kind: 'select',
      tabs: true,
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
      few: true,
      options: options({ low: 'Low', normal: 'Normal', high: 'High' }),
    },
  ],
  openAction: [
    {
      key: 'targetKind',
      label: 'Target',
      kind: 'select',
      few: true,
      options: options({ url: 'URL', file: 'File' }),
    },
    text('url', 'URL', {
      shown: is('targetKind', 'url'),
      placeholder: 'https://example.com or vscode://file/home/me/notes.md',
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
      // Only an operator marked `unary` hides the right operand. An unset or unknown operator
      // finds no entry, so `unary` is undefined and the field stays visible.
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
    { key: 'failFast', label: 'Stop on first failure', kind: 'check' },
  ],
}
