/*
 * Builds the menu of a command block as groups of plain data: each entry carries an action object,
 * and nothing here carries the action out. The fold group comes first and exists only when fold
 * state is passed in. The three copy entries name the same parts that textOfCommand understands
 * when it puts a command and its output together as text.
 */
import type { MenuGroups } from '../app/menu-entry.ts'

export type CopiedPart = 'command' | 'output' | 'both'
export type CommandBlockAction =
  | { type: 'copy'; what: CopiedPart }
  | { type: 'rerun'; submits: boolean }
  | { type: 'send' }
  | { type: 'fold' | 'foldOthers' | 'unfoldAll' }

/** Returns what is copied of a command, or sent to an agent, in the block view and in the plain one. */
export function textOfCommand(command: string, output: string, part: CopiedPart = 'both'): string {
  if (part === 'command') return command
  // An empty command gives the output alone, even for `both`, so that no bare `$ ` line appears.
  // The command `ls` with the output `a` gives `$ ls`, a line break and `a`.
  return part === 'output' || !command ? output : `$ ${command}\n${output}`
}

export function buildBlockMenuItems({
  canRerun,
  running,
  fold,
}: {
  canRerun: boolean
  /** True while the command runs, so that its output isn't complete yet. */
  running: boolean
  /** Absent where commands can't be folded. */
  fold?: { folded: boolean; anyFolded: boolean; hasOutput: boolean }
}): MenuGroups<CommandBlockAction> {
  const copy = { icon: 'i-lucide-copy' }
  const disabled = running || !canRerun
  // Without fold state, a running command blocks the entries that need its output. With it they
  // stay enabled and work on the output so far.
  const isPartial = running && !fold
  return [
    ...(fold ? [buildFoldItems(fold, running)] : []),
    [
      { ...copy, label: 'Copy command', action: { type: 'copy', what: 'command' } },
      { ...copy, label: 'Copy output', action: { type: 'copy', what: 'output' }, disabled: isPartial },
      {
        ...copy,
        label: 'Copy command and output',
        action: { type: 'copy', what: 'both' },
        disabled: isPartial,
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
    [{ label: 'Send to AI', icon: 'i-lucide-sparkles', action: { type: 'send' }, disabled: isPartial }],
  ]
}

/**
 * Only a command that has ended without output can't be folded; a running one may still print
 * some.
 */
function buildFoldItems(
  { anyFolded, folded, hasOutput }: { folded: boolean; anyFolded: boolean; hasOutput: boolean },
  running: boolean,
): MenuGroups<CommandBlockAction>[number] {
  return [
    {
      label: folded ? 'Expand' : 'Fold',
      icon: folded ? 'i-lucide-chevron-right' : 'i-lucide-chevron-down',
      action: { type: 'fold' },
      disabled: !running && !hasOutput,
    },
    { label: 'Fold all others', icon: 'i-lucide-fold-vertical', action: { type: 'foldOthers' } },
    {
      label: 'Unfold all',
      icon: 'i-lucide-unfold-vertical',
      action: { type: 'unfoldAll' },
      disabled: !anyFolded,
    },
  ]
}
