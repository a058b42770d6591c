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
  /** The key was pressed in a terminal, whose hidden text field only receives keys. */
  inTerminal?: boolean
  /** False once the terminal's program has ended; then no keys are reserved for it. */
  hasProgram?: boolean
}
/** All commands that a key can mean at the current focus, the innermost scope first. */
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
  // The command input of a terminal counts as the terminal; its search field is a normal text field.
  const isInShell =
    hasProgram &&
    target instanceof Element &&
    target.closest('[data-terminal-surface]') !== null &&
    !scopes.includes('terminalSearch')
  if (isEditableElement(target) && !isInShell)
    found.push(...find(resolveShortcutScopes(target, { treatAsNonEditable: true })).filter(worksInFields))
  if (mayLeadBackToPanes(target)) found.push(...find(['paneNavigation'], TO_PANE))
  // The list of changes can be used by key while the commit message is focused.
  if (scopes.includes('gitCommitMessage')) found.push(...find(['gitChangeList', 'gitDiff'], STAGING))
  const isCovered = areShortcutsBlockedByModal()
  if (!isCovered)
    found.push(
      ...find(['aiPane'], isInShell ? ['focusAiPendingInput'] : ['focusAiPendingInput', 'focusAiPrompt']),
    )

  // The component around the focus handles this key itself, so commands of outer scopes are dropped.
  const local = found.findIndex(isLocallyHandledShortcut)
  if (local >= 0) return found.slice(0, local)
  // Custom shortcuts override default ones.
  const isChosen = (id: string) => !!settings.keyboardShortcuts[id]
  found.sort((a, b) => Number(isChosen(b)) - Number(isChosen(a)))
  const isAtTasks = scopes.some(scope => scope.startsWith('task'))
  if (!isCovered && !isInShell && !isAtTasks)
    found.push(...find(['aiPanePrompt'], ['newAiThreadInActivePane']))
  return [...new Set(found)]
}
