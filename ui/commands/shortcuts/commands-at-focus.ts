import { getShortcutFeatureGates } from '@/settings/shortcuts/shortcut-environment.ts'
import { isLocallyHandledShortcut } from '@/settings/shortcuts/shortcut-commands.ts'
import { state } from '@/store/app/state.ts'
import { conflictsWithShellCtrlKeys, findShortcutActionsForEvent } from './key-events.ts'
import { areShortcutsBlockedByModal } from './modal-tracker.ts'
import {
  isEditableElement,
  isPageLevelTarget,
  mayLeadBackToPanes,
  resolveShortcutScopes,
} from './scope-resolution.ts'
import { useShortcutBindings } from './shortcut-labels.ts'

/**
 * A tab that is shown gives the focus to its text field: without these keys there, the way would end in each field, and what is
 * typed next would be written into it.
 */
const LEADS_AWAY =
  /^(?:applyWorkspaceTemplate|close(?:CurrentTab|CurrentPane)$|cycle(?:Recent|Explorer)|focusExplorer\w+Tree$|goTo|moveWorkspaceTab|new(?:AiPane|Automation|Task|Terminal)|(?:next|previous)WorkspaceTab|open(?:AddPane|GitBranchPicker|GitCommitPane|TaskBoard|TerminalSearch)|reopenClosed|splitPane|toggleExplorer$)/
const STAGING = /^(?:toggleGitChangeStaged|gitDiff(?:Next|Previous)(?:File|Hunk))$/
const TO_THREAD = /^focusAi(?:PendingInput|Prompt)$/
const TO_REQUEST = /^focusAiPendingInput$/
const TO_PANE = /^focusPane/
const NEW_THREAD = /^newAiThreadInActivePane$/

export interface KeyPlace {
  /** The key was pressed in a terminal, whose text field is only its way to hear keys. */
  inTerminal?: boolean
  /** Without a program, as after the end of a script, a terminal is a text that is read, and no key is kept for it. */
  hasProgram?: boolean
}
/** All that a key does where it was pressed, the nearest command first. Only the focus decides that. */
export function findCommandsAtFocus(
  event: KeyboardEvent,
  { inTerminal = false, hasProgram = true }: KeyPlace = {},
  extraScopes: readonly string[] = [],
): string[] {
  const { target } = event
  const { settings } = state
  const bindings = useShortcutBindings().value
  const gates = getShortcutFeatureGates(settings)
  const isForShell = (id: string) =>
    inTerminal &&
    hasProgram &&
    settings.terminalShellCtrlKeys &&
    conflictsWithShellCtrlKeys(id, bindings[id]!)
  const find = (scopes: readonly string[], names = /./) =>
    findShortcutActionsForEvent(event, bindings, scopes, gates).filter(
      id => names.test(id) && !isForShell(id),
    )

  const scopes = resolveShortcutScopes(target, {
    treatAsNonEditable: inTerminal,
    extraScopes: isPageLevelTarget(target) ? extraScopes : [],
  })
  const found = find(scopes)
  // The command line of a terminal hands its keys over like the terminal itself; the search over it is a field like any other.
  const isInShell =
    hasProgram &&
    target instanceof Element &&
    target.closest('[data-terminal-surface]') !== null &&
    !scopes.includes('terminalSearch')
  if (isEditableElement(target) && !isInShell)
    found.push(...find(resolveShortcutScopes(target, { treatAsNonEditable: true }), LEADS_AWAY))
  if (mayLeadBackToPanes(target)) found.push(...find(['paneNavigation'], TO_PANE))
  // The message of a commit is written while its files are chosen.
  if (scopes.includes('gitCommitMessage')) found.push(...find(['gitChangeList', 'gitDiff'], STAGING))
  const isCovered = areShortcutsBlockedByModal()
  if (!isCovered) found.push(...find(['aiPane'], isInShell ? TO_REQUEST : TO_THREAD))

  // The component around the focus hears such a key itself, and no command further out may take it away.
  const local = found.findIndex(isLocallyHandledShortcut)
  if (local >= 0) return found.slice(0, local)
  // A key that was chosen for a command goes before one from the start.
  const isChosen = (id: string) => !!settings.keyboardShortcuts[id]
  found.sort((a, b) => Number(isChosen(b)) - Number(isChosen(a)))
  const isAtTasks = scopes.some(scope => scope.startsWith('task'))
  if (!isCovered && !isInShell && !isAtTasks) found.push(...find(['aiPanePrompt'], NEW_THREAD))
  return [...new Set(found)]
}
