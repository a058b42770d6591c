import { getShortcutFeatureGates } from '@/settings/shortcuts/shortcut-environment.ts'
import {
  isLocallyHandledShortcut,
  type ShortcutCommandId,
  worksInFields,
} from '@/settings/shortcuts/shortcut-commands.ts'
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

type Commands = readonly ShortcutCommandId[]
const STAGING: Commands = [
  'toggleGitChangeStaged',
  'gitDiffNextFile',
  'gitDiffPreviousFile',
  'gitDiffNextHunk',
  'gitDiffPreviousHunk',
]
const TO_PANE: Commands = ['focusPaneLeft', 'focusPaneRight', 'focusPaneUp', 'focusPaneDown']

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
): ShortcutCommandId[] {
  const { target } = event
  const { settings } = state
  const bindings = useShortcutBindings().value
  const gates = getShortcutFeatureGates(settings)
  const isForShell = (id: string) =>
    inTerminal &&
    hasProgram &&
    settings.terminalShellCtrlKeys &&
    conflictsWithShellCtrlKeys(id, bindings[id]!)
  const find = (scopes: readonly string[], among?: Commands) =>
    findShortcutActionsForEvent(event, bindings, scopes, gates).filter(
      id => !isForShell(id) && (!among || among.includes(id)),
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
    found.push(...find(resolveShortcutScopes(target, { treatAsNonEditable: true })).filter(worksInFields))
  if (mayLeadBackToPanes(target)) found.push(...find(['paneNavigation'], TO_PANE))
  // The message of a commit is written while its files are chosen.
  if (scopes.includes('gitCommitMessage')) found.push(...find(['gitChangeList', 'gitDiff'], STAGING))
  const isCovered = areShortcutsBlockedByModal()
  if (!isCovered)
    found.push(
      ...find(['aiPane'], isInShell ? ['focusAiPendingInput'] : ['focusAiPendingInput', 'focusAiPrompt']),
    )

  // The component around the focus hears such a key itself, and no command further out may take it away.
  const local = found.findIndex(isLocallyHandledShortcut)
  if (local >= 0) return found.slice(0, local)
  // A key that was chosen for a command goes before one from the start.
  const isChosen = (id: string) => !!settings.keyboardShortcuts[id]
  found.sort((a, b) => Number(isChosen(b)) - Number(isChosen(a)))
  const isAtTasks = scopes.some(scope => scope.startsWith('task'))
  if (!isCovered && !isInShell && !isAtTasks)
    found.push(...find(['aiPanePrompt'], ['newAiThreadInActivePane']))
  return [...new Set(found)]
}
