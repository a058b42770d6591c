import type { MenuGroups } from '../app/menu-entry.ts'

export type CommandBlockAction =
  | { type: 'copy'; what: 'command' | 'output' | 'both' }
  /** Sent off, or left at the prompt to be changed. */
  | { type: 'rerun'; submits: boolean }
  | { type: 'send' }

/** What can be done with a command that was run in a shell. */
export function buildBlockMenuItems({
  canRerun,
  running,
}: {
  canRerun: boolean
  /** Its output isn't whole yet. */
  running: boolean
}): MenuGroups<CommandBlockAction> {
  const copy = { icon: 'i-lucide-copy' }
  const disabled = running || !canRerun
  return [
    [
      { ...copy, label: 'Copy command', action: { type: 'copy', what: 'command' } },
      { ...copy, label: 'Copy output', action: { type: 'copy', what: 'output' }, disabled: running },
      {
        ...copy,
        label: 'Copy command and output',
        action: { type: 'copy', what: 'both' },
        disabled: running,
      },
    ],
    [
      {
        label: 'Rerun',
        icon: 'i-lucide-rotate-cw',
        action: { type: 'rerun', submits: true },
        disabled,
      },
      {
        label: 'Edit and rerun',
        icon: 'i-lucide-pencil',
        action: { type: 'rerun', submits: false },
        disabled,
      },
    ],
    [{ label: 'Send to AI', icon: 'i-lucide-sparkles', action: { type: 'send' }, disabled: running }],
  ]
}
