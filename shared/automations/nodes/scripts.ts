/*
 * Describes the steps that run, restart or stop a script. Restarting and stopping need only a
 * script, so an empty one is reported through `missing`. Running has two targets, and `targetKind`
 * decides which field is shown and which checks can fail.
 */
import { defineNodes, isBlank } from './define-nodes.ts'
import { is, isNot, type NodeValues, options, script, select } from './field.ts'
import { customScript } from './rules.ts'

/**
 * Builds a check for one member of the custom script. The `?.` lets a step without a stored
 * `customScript` count as blank instead of throwing, and for the other target the check never
 * fails.
 */
const lacksOwn = (key: string) => (data: NodeValues) =>
  data.targetKind === 'customScript' && isBlank((data.customScript as NodeValues | undefined)?.[key])

export const scriptNodes = defineNodes({
  runScriptAction: {
    label: 'Run script',
    icon: 'terminal',
    description: 'Run one scanned project script or a copied custom script.',
    printedBy: 'script',
    changesFolder: true,
    fields: {
      targetKind: select('Target', options({ script: 'Scripts', customScript: 'Custom Scripts' }), {
        tabs: true,
        help: 'The next step begins once the script has ended.',
      }),
      scriptId: script('Script', {
        shown: isNot('targetKind', 'customScript'),
        help: 'After a step that makes a worktree, and for a task, it runs in that worktree.',
      }),
      customScript: {
        kind: 'customScript',
        label: 'Custom script',
        rule: customScript,
        shown: is('targetKind', 'customScript'),
      },
    },
    checks: [
      {
        field: 'customScript.command',
        message: 'Run-script custom script has no command.',
        fails: lacksOwn('command'),
      },
      {
        field: 'customScript.cwd',
        message: 'Run-script custom script has no working directory.',
        fails: lacksOwn('cwd'),
      },
      {
        field: 'scriptId',
        message: 'runScriptAction has no script selected.',
        // This is a check instead of `missing`, because a custom script needs no `scriptId`. An
        // absent `targetKind` counts as a scanned script here, just as in `shown` of that field.
        // `filled` makes null of a blank id, which `!scriptId` catches.
        fails: ({ scriptId, targetKind }) => targetKind !== 'customScript' && !scriptId,
      },
    ],
  },
  restartScriptAction: {
    label: 'Restart script',
    icon: 'refresh-cw',
    description: 'Restart one scanned project script.',
    printedBy: 'script',
    changesFolder: true,
    fields: {
      scriptId: script('Script to restart', {
        missing: 'restartScriptAction has no script selected.',
        help: 'The next step begins once the script runs again.',
      }),
    },
  },
  stopScriptAction: {
    label: 'Stop script',
    icon: 'square',
    description: 'Stop one running scanned project script.',
    printedBy: 'script',
    fields: {
      scriptId: script('Script to stop', { missing: 'stopScriptAction has no script selected.' }),
    },
  },
})
