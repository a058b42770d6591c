import { getShortcutFeatureGates } from '@/settings/shortcuts/shortcut-environment.ts'
import {
  isLeftToFullScreen,
  isLeftToPrograms,
  isLocallyHandledShortcut,
  type ShortcutCommandId,
  worksInFields,
} from '@/settings/shortcuts/shortcut-commands.ts'
import { state } from '@/store/app/state.ts'
import { conflictsWithShellCtrlKeys, findShortcutActionsForEvent, isShellCtrlBinding } from './key-events.ts'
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
  /**
   * Whether the key was pressed in a terminal. Its hidden text field only receives keys, and isn't one that the user writes in.
   */
  inTerminal?: boolean
  /** Whether a program runs in the terminal. Once it has ended, no keys are reserved for it. */
  hasProgram?: boolean
}
/** Finds all commands that a key can mean where the focus is. Those of the innermost element come first. */
export function findCommandsAtFocus(
  event: KeyboardEvent,
  { inTerminal = false, hasProgram = true }: KeyPlace = {},
  extraScopes: readonly string[] = [],
): ShortcutCommandId[] {
  const { target } = event
  const { settings } = state
  const bindings = useShortcutBindings().value
  const gates = getShortcutFeatureGates(settings)
  // Terminals send no keys with Cmd.
  const isFullScreen =
    !event.metaKey && target instanceof Element && target.closest('[data-fills-screen]') !== null
  const isForShell = (id: string) =>
    inTerminal &&
    hasProgram &&
    ((isFullScreen && isLeftToFullScreen(id)) ||
      (settings.terminalShellCtrlKeys && conflictsWithShellCtrlKeys(id, bindings[id]!)))
  // Keys that a web page hasn't used arrive on this element.
  const isFromPage = target instanceof Element && target.matches('[data-browser-id]')
  const isForProgram = (id: string) =>
    isForShell(id) || (isLeftToPrograms(id) && (isFromPage || (inTerminal && hasProgram)))
  const find = (scopes: readonly string[], among?: Commands) =>
    findShortcutActionsForEvent(event, bindings, scopes, gates).filter(
      id => !isForProgram(id) && (!among || among.includes(id)),
    )

  const scopes = resolveShortcutScopes(target, {
    treatAsNonEditable: inTerminal,
    extraScopes: isPageLevelTarget(target) ? extraScopes : [],
  })
  const found = find(scopes)
  // The field for commands in a terminal belongs to the terminal. Its search field is a normal text field.
  const isInShell =
    hasProgram &&
    target instanceof Element &&
    target.closest('[data-terminal-surface]') !== null &&
    !scopes.includes('terminalSearch')
  if (isEditableElement(target) && !isInShell)
    found.push(...find(resolveShortcutScopes(target, { treatAsNonEditable: true })).filter(worksInFields))
  if (mayLeadBackToPanes(target)) found.push(...find(['paneNavigation'], TO_PANE))
  // While the commit message has the focus, files in the list of changes can be staged by key.
  if (scopes.includes('gitCommitMessage')) found.push(...find(['gitChangeList', 'gitDiff'], STAGING))
  const isCovered = areShortcutsBlockedByModal()
  if (!isCovered) {
    // The usual shortcut of `focusAiPrompt` clears the screen in shells.
    const isClear = isInShell && isShellCtrlBinding(bindings.focusAiPrompt)
    found.push(
      ...find(['aiPane'], isClear ? ['focusAiPendingInput'] : ['focusAiPendingInput', 'focusAiPrompt']),
    )
  }

  // The component with the focus handles this key itself. Commands of the elements around it must not run.
  const local = found.findIndex(isLocallyHandledShortcut)
  if (local >= 0) return found.slice(0, local)
  // Shortcuts that the user has chosen come before default ones.
  const isChosen = (id: string) => !!settings.keyboardShortcuts[id]
  found.sort((a, b) => Number(isChosen(b)) - Number(isChosen(a)))
  const isAtTasks = scopes.some(scope => scope.startsWith('task'))
  if (!isCovered && !isInShell && !isAtTasks)
    found.push(...find(['aiPanePrompt'], ['newAiThreadInActivePane']))
  return [...new Set(found)]
}
