/*
 * Describes steps that reach outside the automation: notifications, opening a URL or file, shell
 * commands, git and the command palette. Each entry is data that pairs fields with rules and,
 * where a field is needed for only one choice, with checks. A choice such as `targetKind` or
 * `operation` hides the fields that don't belong to it, but their values are kept.
 */
import { defineNodes, isBlank } from './define-nodes.ts'
import {
  is,
  isNot,
  offSwitch,
  onSwitch,
  OPTIONAL,
  options,
  project,
  select,
  TEMPLATES,
  text,
  variable,
} from './field.ts'
import { filled, oneOf, trimmed } from './rules.ts'

/**
 * Gives both the options, in this order, and the values that the rule accepts, so a new urgency
 * needs an entry only here.
 */
const URGENCIES = { low: 'Low', normal: 'Normal', high: 'High' }

/**
 * `threadVariable` uses `trimmed` in place of the identifier rule of `variable`, so `run.session`
 * is kept where the usual rule would make it empty. The urgency has its own rule because `select`
 * would fall back to the first option, `low`, and not to `normal`. `autoStageAll` is on unless it
 * is exactly false, so a commit step stored without it stages everything. `NodeRecord` restricts
 * phones by the field names `command` and `path`, so renaming those fields here would change what
 * a phone may fill.
 */
export const systemNodes = defineNodes({
  sendNotificationAction: {
    label: 'Send notification',
    icon: 'bell',
    description:
      'Notify you with a banner and a push, or attach the notification to an AI thread as an Inbox item.',
    fields: {
      title: text('Title', {
        fresh: 'Automation finished',
        placeholder: 'Automation finished',
        missing: 'Notification has no title.',
      }),
      body: text('Body', { hint: OPTIONAL, placeholder: 'Optional details' }),
      urgency: select('Urgency', options(URGENCIES), {
        few: true,
        rule: oneOf(Object.keys(URGENCIES), 'normal'),
        fresh: undefined,
      }),
      threadVariable: variable('Thread variable', {
        hint: OPTIONAL,
        placeholder: 'e.g. mySession',
        help: 'Session variable of an AI step. The notification then belongs to that thread, as an Inbox item that opens it.',
        isSession: true,
        rule: trimmed,
        fresh: undefined,
      }),
    },
  },
  openAction: {
    label: 'Open',
    icon: 'external-link',
    description: 'Open a URL or file in the OS default app.',
    fields: {
      targetKind: select('Target', options({ url: 'URL', file: 'File' }), { few: true }),
      url: text('URL', {
        shown: is('targetKind', 'url'),
        placeholder: 'https://example.com or vscode://file/home/me/notes.md',
        help: 'Supports {{ var }} templates and any OS-handled URL scheme.',
      }),
      projectId: project({ shown: isNot('targetKind', 'url') }),
      path: text('Path', {
        shown: isNot('targetKind', 'url'),
        placeholder: 'README.md or /Users/me/report.pdf',
        help: `Relative to the project root, absolute, or file://. ${TEMPLATES}`,
      }),
    },
    stored: ['targetKind', 'url', 'path'],
    checks: [
      {
        field: 'path',
        message: 'Open action has no file path.',
        fails: ({ path, targetKind }) => targetKind === 'file' && isBlank(path),
      },
      {
        field: 'url',
        message: 'Open action has no URL.',
        // The exact opposite of the condition above, so one of the two checks applies to any step
        // and never both. An absent target counts as a URL, which is also what the rule of
        // `targetKind` falls back to.
        fails: ({ targetKind, url }) => targetKind !== 'file' && isBlank(url),
      },
    ],
  },
  runShellCommandAction: {
    label: 'Run shell command',
    icon: 'terminal-square',
    description: 'Run a shell command in the background, or open a pane.',
    printedBy: 'shell',
    changesFolder: true,
    fields: {
      command: text('Command', { placeholder: 'pnpm test', missing: 'Shell action has no command.' }),
      projectId: project(),
      openPane: offSwitch('Open pane'),
    },
  },
  gitOperationAction: {
    label: 'Git operation',
    icon: 'git-branch',
    description: 'Run one git operation (commit, push, pull, sync, fetch, stage all).',
    changesFolder: true,
    fields: {
      operation: select(
        'Operation',
        options({
          commit: 'Commit',
          push: 'Push',
          pull: 'Pull',
          sync: 'Sync (pull then push)',
          fetch: 'Fetch',
          stageAll: 'Stage all changes',
        }),
      ),
      projectId: project(),
      message: text('Commit message', {
        shown: is('operation', 'commit'),
        placeholder: 'chore: automation commit',
      }),
      autoStageAll: onSwitch('Auto-stage all changes', { shown: is('operation', 'commit') }),
    },
  },
  runCommandPaletteCommandAction: {
    label: 'Run command palette command',
    icon: 'command',
    description: 'Invoke any global command palette command.',
    fields: {
      commandId: {
        kind: 'command',
        label: 'Command',
        rule: filled,
        placeholder: 'Pick a command',
        missing: 'Command-palette action has no command selected.',
      },
    },
  },
})
