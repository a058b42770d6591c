/*
 * Describes what can be done with a row of the scripts tree, as plain action objects. Nothing is
 * run here: the pin button and the menu carry an action with the ids or the binding it needs, and
 * the caller carries it out. The menu reuses the action of the pin button, so both toggle the same
 * thing. Commands on menu entries name the shortcuts that do the same.
 */
import type { ShellBinding } from '@shared/workspace/pane-binding-types.ts'
import type { MenuEntry, MenuGroups } from '../app/menu-entry.ts'
import type { ExplorerItem } from './scripts-tree.ts'

/**
 * `type` tells which fields an action has; types with the same fields share a member of the union.
 */
export type ScriptTreeAction =
  | {
      type: 'openScript' | 'openScriptInNewTab' | 'addScriptToDashboard' | 'togglePinnedScript'
      scriptId: string
    }
  | { type: 'editProjectScript' | 'deleteProjectScript'; projectId: string; scriptId: string }
  | { type: 'openShell' | 'openShellInNewTab' | 'openFreshShell' | 'renameShell'; binding: ShellBinding }
  | { type: 'togglePinnedShell' | 'forgetShell'; shellId: string }
  | { type: 'togglePinnedGroup'; groupId: string }
  | { type: 'openDashboard' | 'deleteDashboard'; dashboardId: string }

export interface ScriptTreePin {
  pinned: boolean
  label: string
  pinnedLabel: string
  /**
   * The same action for pinning and unpinning; `pinned` changes just the texts.
   */
  toggle: ScriptTreeAction
}
/** Returns what the row's pin button pins; null for rows that can't be pinned. */
export function scriptTreePin(node: ExplorerItem): ScriptTreePin | null {
  // Also narrows `kind` to the three keys of `toggles`, so another pinnable kind without a toggle
  // fails to compile.
  if (node.kind !== 'group' && node.kind !== 'script' && node.kind !== 'terminal') return null
  const { id, kind, pinned } = node
  // A group from Node is called a package, so its button says "Pin package"; other rows use their
  // kind, as in "Pin terminal".
  const noun = kind === 'group' && node.group.sourceType === 'node' ? 'package' : kind
  const toggles: Record<typeof kind, ScriptTreeAction> = {
    group: { type: 'togglePinnedGroup', groupId: id },
    script: { type: 'togglePinnedScript', scriptId: id },
    terminal: { type: 'togglePinnedShell', shellId: id },
  }
  return {
    pinned,
    label: `${pinned ? 'Unpin' : 'Pin'} ${noun}`,
    pinnedLabel: `Pinned ${noun}`,
    toggle: toggles[kind],
  }
}

type Groups = MenuEntry<ScriptTreeAction>[][]

function ownGroups(node: ExplorerItem, canManageScripts: boolean): Groups {
  const { id } = node
  // This object and the next lack an action, which is added where a row's entries spread them.
  const open = { label: 'Open', icon: 'i-lucide-external-link' }
  const inNewTab = {
    label: 'Open in new tab',
    icon: 'i-lucide-square-plus',
    command: 'openExplorerRowInNewTab',
    opensPane: true,
  }
  if (node.kind === 'script') {
    const custom = { projectId: node.projectId, scriptId: id }
    const editing: Groups[number] = [
      { label: 'Edit…', icon: 'i-lucide-pencil', action: { type: 'editProjectScript', ...custom } },
      {
        label: 'Delete',
        icon: 'i-lucide-trash-2',
        color: 'error',
        action: { type: 'deleteProjectScript', ...custom },
      },
    ]
    // The editing entries need a custom script and `canManageScripts`; otherwise their group
    // stays, but empty.
    return [
      [
        { ...open, opensPane: true, action: { type: 'openScript', scriptId: id } },
        { ...inNewTab, action: { type: 'openScriptInNewTab', scriptId: id } },
        {
          label: 'Add to dashboard',
          icon: 'i-lucide-layout-dashboard',
          opensPane: true,
          action: { type: 'addScriptToDashboard', scriptId: id },
        },
      ],
      node.custom && canManageScripts ? editing : [],
    ]
  }
  if (node.kind === 'terminal') {
    const { binding } = node
    return [
      [
        { ...open, opensPane: true, action: { type: 'openShell', binding } },
        { ...inNewTab, action: { type: 'openShellInNewTab', binding } },
        {
          label: 'New terminal here',
          icon: 'i-lucide-square-terminal',
          command: 'openExplorerRowTerminal',
          opensPane: true,
          action: { type: 'openFreshShell', binding },
        },
        {
          label: 'Rename…',
          icon: 'i-lucide-pencil',
          command: 'renameExplorerRow',
          action: { type: 'renameShell', binding },
        },
      ],
      [{ label: 'Remove from list', icon: 'i-lucide-x', action: { type: 'forgetShell', shellId: id } }],
    ]
  }
  // Only dashboards get past this line; other kinds, including script groups, have no entries of
  // their own.
  if (node.kind !== 'dashboard') return []
  return [
    [{ ...open, action: { type: 'openDashboard', dashboardId: id } }],
    [
      {
        label: 'Delete…',
        icon: 'i-lucide-trash-2',
        color: 'error',
        action: { type: 'deleteDashboard', dashboardId: id },
      },
    ],
  ]
}

export function scriptTreeMenu(
  node: ExplorerItem,
  { canManageScripts }: { canManageScripts: boolean },
): MenuGroups<ScriptTreeAction> {
  const pin = scriptTreePin(node)
  const pinEntry: Groups[number] = pin
    ? [
        {
          label: pin.pinned ? 'Unpin' : 'Pin',
          icon: pin.pinned ? 'i-lucide-pin-off' : 'i-lucide-pin',
          command: 'toggleExplorerRowPinned',
          action: pin.toggle,
        },
      ]
    : []
  // The pin entry goes last. For a dashboard it is an empty group, and a script group's menu
  // consists of it alone.
  return [...ownGroups(node, canManageScripts), pinEntry]
}
