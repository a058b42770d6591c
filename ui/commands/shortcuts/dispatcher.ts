import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { useEventListener } from '@vueuse/core'
import { watch } from 'vue'
import { offerCommands } from '@/settings/offered.ts'
import { isFocusPulseShortcut, isLocallyHandledShortcut } from '@/settings/shortcuts/shortcut-commands.ts'
import { getShortcutFeatureGates } from '@/settings/shortcuts/shortcut-environment.ts'
import { takeKeyboardFromPage } from '@/platform/guest-views.ts'
import { syncGlobalShortcutBinding } from '@/store/screenshots/annotated-screenshots.ts'
import { undoOfferedSince } from '@/store/app/undo-toasts.ts'
import { useVelmora, type Velmora } from '@/store/useVelmora.ts'
import { noteCommandActivation } from '@/store/workspace/panes/glance-intent.ts'
import type { CommandOffer } from './command-offer.ts'
import { createAiPaneShortcutHandlers, createAiRailShortcutHandlers } from './handlers/ai.ts'
import { createAutomationPaneShortcutHandlers } from './handlers/automations.ts'
import { createEmptyPaneShortcutHandlers } from './handlers/empty-pane.ts'
import { createEnvironmentShortcutHandlers } from './handlers/environments.ts'
import { createExplorerTreeShortcutHandlers, createPanelFocusShortcutHandlers } from './handlers/explorer.ts'
import { createGitPaneShortcutHandlers } from './handlers/git.ts'
import {
  createDiffPaneShortcutHandlers,
  createGitChangeListShortcutHandlers,
  createGitHistoryShortcutHandlers,
} from './handlers/git-views.ts'
import { createGlobalShortcutHandlers } from './handlers/global.ts'
import { createLibraryShortcutHandlers } from './handlers/library.ts'
import { createOverviewMapShortcutHandlers } from './handlers/overview-map.ts'
import { createExecutionShortcutHandlers, createPaneLayoutShortcutHandlers } from './handlers/panes.ts'
import { createPullRequestShortcutHandlers } from './handlers/pull-requests.ts'
import { createSpacesShortcutHandlers } from './handlers/spaces.ts'
import { createWorkspaceTabShortcutHandlers } from './handlers/tabs.ts'
import { createTaskShortcutHandlers } from './handlers/tasks.ts'
import { createTerminalShortcutHandlers } from './handlers/terminals.ts'
import type { ShortcutHandlerMap } from './handlers/types.ts'
import { createInterfaceZoomShortcutHandlers } from './handlers/window.ts'
import {
  conflictsWithShellCtrlKeys,
  findShortcutActionsForEvent,
  loadKeyboardLayoutMap,
} from './key-events.ts'
import { areShortcutsBlockedByModal } from './modal-tracker.ts'
import { createAltWheelNavigation, handleNavigationMouseButton } from './navigation-input.ts'
import { handKeyToRow, leaveMenuRow } from './menu-row.ts'
import { noteNewByKey } from './new-by-key.ts'
import { useRecentSpacesCycler } from './recent-spaces-cycler.ts'
import { keyboardFocusPulse, usePaneExtraShortcutScopes } from './registries.ts'
import {
  getOfferedStep,
  isLayoutStep,
  noteWork,
  noteWriting,
  takeWritingBack,
  withdrawOfferedStep,
} from './layout-steps.ts'
import {
  isEditableElement,
  isPageLevelTarget,
  isTabOnControl,
  mayLeadBackToPanes,
  resolveShortcutScopes,
} from './scope-resolution.ts'
import { useShortcutBindings } from './shortcut-labels.ts'
import { createShortcutTarget, type ShortcutTarget } from './shortcut-target.ts'
import { setShortcutHandler } from './window-keys.ts'
import { isWordKey, notePressOn, takesWordBack, takeWordBack } from './word-key.ts'

/** A feature adds its group. */
const GROUPS = [
  createGlobalShortcutHandlers,
  createInterfaceZoomShortcutHandlers,
  createExecutionShortcutHandlers,
  createPaneLayoutShortcutHandlers,
  createTerminalShortcutHandlers,
  createWorkspaceTabShortcutHandlers,
  createPanelFocusShortcutHandlers,
  createExplorerTreeShortcutHandlers,
  createEnvironmentShortcutHandlers,
  createSpacesShortcutHandlers,
  createGitPaneShortcutHandlers,
  createGitChangeListShortcutHandlers,
  createGitHistoryShortcutHandlers,
  createDiffPaneShortcutHandlers,
  createPullRequestShortcutHandlers,
  createAiRailShortcutHandlers,
  createAiPaneShortcutHandlers,
  createTaskShortcutHandlers,
  createAutomationPaneShortcutHandlers,
  createLibraryShortcutHandlers,
  createEmptyPaneShortcutHandlers,
  createOverviewMapShortcutHandlers,
]

let made: { handlers: ShortcutHandlerMap; target: ShortcutTarget } | undefined
function getDispatcher(): NonNullable<typeof made> {
  if (!made) {
    const store = useVelmora()
    const target = createShortcutTarget(store)
    made = { target, handlers: Object.assign({}, ...GROUPS.map(group => group(store, target))) }
  }
  return made
}

/** Does what a command says, whatever its key and wherever the person is; false when there was nothing to do. */
export function dispatchShortcutAction(id: string): boolean {
  noteCommandActivation()
  return getDispatcher().handlers[id]?.() ?? false
}

/** What a command could do where the person is; undefined for one that can't be asked. */
export const askForOffer = (id: string): CommandOffer | null | undefined =>
  getDispatcher().handlers[id]?.offer?.()

const MODIFIERS = ['Control', 'Shift', 'Alt', 'Meta']
/**
 * The key that last took a change of the layout back, until something else is pressed. A terminal that has the keyboard
 * since then gets none of these keys: the next one would stop its program.
 */
let steppingKey: string | null = null
/** When the person last pressed something. */
let pressedAt = -Infinity
/** When the keyboard came to where it is, and what stood there. */
let arrivedAt = -Infinity
let arrivedIn: { field: EventTarget | null; text: string; isByPress?: boolean } = { field: null, text: '' }
const FIELDS = 'input, textarea, [contenteditable="true"]'
/** A press gives the keyboard to what it is on as soon as it is heard. */
const PRESS_MS = 50
let pointedAt = -Infinity
const textOf = (field: EventTarget | null) =>
  field instanceof HTMLElement ? ('value' in field ? String(field.value) : (field.textContent ?? '')) : ''
/**
 * Who has written nothing in a field yet, or has taken all of it back, means what they did before that, as long as a message
 * offers to take it back. Who has pressed into words means these.
 */
const isBeforeText = ({ target }: Event, { lastStepAt, state }: Velmora) =>
  arrivedIn.field === target &&
  arrivedIn.text === textOf(target) &&
  !(arrivedIn.isByPress && arrivedIn.text.trim()) &&
  undoOfferedSince(state, lastStepAt()) !== null

/**
 * A tab that is shown gives the keyboard to its text field: from there the way must lead on, or what is typed next ends
 * up in that field. Where the application has a menu of its own, that hears some of these keys.
 */
const LEADS_AWAY =
  /^(?:applyWorkspaceTemplate|close(?:CurrentTab|CurrentPane)$|cycle(?:Recent|Explorer)|focusExplorer\w+Tree$|goTo|moveWorkspaceTab|new(?:AiPane|Automation|Task|Terminal)|(?:next|previous)WorkspaceTab|open(?:AddPane|GitBranchPicker|GitCommitPane|TaskBoard|TerminalSearch)|reopenClosed|splitPane|toggleExplorer$)/
const NEW_THREAD = 'newAiThreadInActivePane'
const STAGING = [
  'toggleGitChangeStaged',
  'gitDiffNextFile',
  'gitDiffPreviousFile',
  'gitDiffNextHunk',
  'gitDiffPreviousHunk',
]
const isToPane = (id: string) => id.startsWith('focusPane')
const TO_REQUEST = 'focusAiPendingInput'
/** In a terminal the key for the prompt clears the screen. */
const isToThread = (id: string, { target }: Event) =>
  id === TO_REQUEST || (id === 'focusAiPrompt' && !isInTerminalPane(target))
const isInTerminalPane = (target: EventTarget | null) =>
  target instanceof Element && target.closest('[data-terminal-surface]') !== null

/**
 * Behind Ctrl+A and in the middle of a command this key cuts the rest of it, as in every shell; who means that types on and
 * presses Enter.
 */
const cutsLine = ({ altKey, ctrlKey, key, metaKey, shiftKey, target }: KeyboardEvent) =>
  ctrlKey &&
  !altKey &&
  !metaKey &&
  !shiftKey &&
  key.toLowerCase() === 'k' &&
  (target as Element).closest?.('[data-is-before-text], [data-is-at-start]') != null

function isAtWork(paneId: string | null): boolean {
  const store = useVelmora()
  const key = getBindingRuntimeKey(store.getPaneBinding(paneId ?? ''), paneId ?? '')
  return !!key && store.isAtWork(key)
}
/** A script that doesn't run has no use for keys, nor has a shell whose folder is gone. */
function isAtRest(paneId: string | null): boolean {
  const { getPaneBinding, isWorktreeGone } = useVelmora()
  const binding = getPaneBinding(paneId ?? '')
  return (/script$/i.test(binding?.kind ?? '') || isWorktreeGone(binding)) && !isAtWork(paneId)
}

/** Lists beside the panes keep the keyboard from who clicks, but not from who goes on by key. */
function leadTo(paneId: string | null): void {
  if (paneId) {
    keyboardFocusPulse.value = { paneId }
    useVelmora().requestPaneFocus(paneId)
  } else if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
}

/** Runs the first command that the key means here and that has something to do; gives whether there was one. */
export function handleShortcutEvent(event: KeyboardEvent, { inTerminal = false } = {}): boolean {
  if (event.defaultPrevented || event.isComposing) return false
  if (!MODIFIERS.includes(event.key) && !isWordKey(event)) notePressOn(null)
  const isForWord = takesWordBack(event)
  if (event.repeat) {
    if (event.code === steppingKey) event.preventDefault()
    return event.code === steppingKey
  }
  // What was closed leaves the keyboard to a neighbour, whose text has nothing to take back yet.
  const isStepping = steppingKey !== null || useVelmora().canBringBackSince(pressedAt)
  // Nor has that of a pane that was only just opened or dropped somewhere.
  const hasJustCome = Math.min(useVelmora().lastStepAt(), arrivedAt) > pressedAt
  if (!MODIFIERS.includes(event.key)) {
    steppingKey = null
    pressedAt = event.timeStamp
  }
  if (!inTerminal && isTabOnControl(event)) return false
  const cycler = useRecentSpacesCycler()
  if (event.key === 'Escape' && cycler.state.cycling) {
    cycler.cancel()
    event.preventDefault()
    return true
  }
  const { settings } = useVelmora().state
  if (settings.terminalShellCtrlKeys && (isForWord || cutsLine(event))) {
    if (isForWord) takeWordBack(event)
    return false
  }
  const { getActivePaneId } = getDispatcher().target
  const before = getActivePaneId()
  const bindings = useShortcutBindings().value
  const scopes = resolveShortcutScopes(event.target, {
    treatAsNonEditable: inTerminal,
    extraScopes: isPageLevelTarget(event.target) ? (usePaneExtraShortcutScopes().get(before) ?? []) : [],
  })
  const gates = getShortcutFeatureGates(settings)
  const found = findShortcutActionsForEvent(event, bindings, scopes, gates)
  const isBefore = (id: string) =>
    id === 'undo' && isEditableElement(event.target) && isBeforeText(event, useVelmora())
  if (!inTerminal && isEditableElement(event.target)) {
    const around = resolveShortcutScopes(event.target, { treatAsNonEditable: true })
    const others = findShortcutActionsForEvent(event, bindings, around, gates)
    // Who takes the layout back step by step goes on with it, though a field got the keyboard meanwhile.
    const goesOn = (id: string) =>
      isLayoutStep(id) && (isStepping || hasJustCome || id === getOfferedStep() || isBefore(id))
    // The command line of a terminal hands over itself what leads away; the search over it doesn't.
    const isInSearch = scopes.includes('terminalSearch')
    const leadsAway = (id: string) => LEADS_AWAY.test(id) && (isInSearch || !isInTerminalPane(event.target))
    found.push(...others.filter(id => (leadsAway(id) || goesOn(id)) && !found.includes(id)))
    // The text has steps of its own from here on.
    if (others.some(id => isLayoutStep(id) && !goesOn(id))) withdrawOfferedStep()
  }
  // The keys that lead from pane to pane lead back to them, too.
  if (mayLeadBackToPanes(event.target))
    found.push(...findShortcutActionsForEvent(event, bindings, ['paneNavigation'], gates).filter(isToPane))
  // Who chose a file and writes its message stages that file and the next one, or other files would go into the commit.
  if (scopes.includes('gitCommitMessage'))
    found.push(
      ...findShortcutActionsForEvent(event, bindings, ['gitChangeList', 'gitDiff'], gates).filter(id =>
        STAGING.includes(id),
      ),
    )
  // Wherever somebody works, an agent says that it waits and which key leads there. They tell it more from anywhere, too.
  if (!scopes.includes('aiPane')) {
    const toThreads = findShortcutActionsForEvent(event, bindings, ['aiPane'], gates)
    // From a dialog no key leads there, but who presses the one that answers hears of it.
    const isCovered = areShortcutsBlockedByModal()
    found.push(...toThreads.filter(id => (isCovered ? id === TO_REQUEST : isToThread(id, event))))
  }
  // Who chose a key for a command means that one, also where another one has had the key from the start. A field keeps its own.
  const isChosen = (id: string) => !!settings.keyboardShortcuts[id]
  if (!found.some(isLocallyHandledShortcut)) found.sort((a, b) => Number(isChosen(b)) - Number(isChosen(a)))
  // In what a running program has written its own keys are meant for it.
  const isForProgram = inTerminal || (isInTerminalPane(event.target) && isAtWork(before))
  for (const id of found) {
    const isStep = isLayoutStep(id)
    const isFree = (isStep && isStepping) || isAtRest(before)
    const isForShell = isForProgram && settings.terminalShellCtrlKeys && !isFree
    if (isForShell && conflictsWithShellCtrlKeys(id, bindings[id]!)) continue
    // Its own component hears the key after us, and nothing further out may take it away.
    if (isLocallyHandledShortcut(id)) return false
    const isInText = id === 'undo' && !isStepping && !isBefore(id) && takeWritingBack(useVelmora(), event)
    if (!isInText && !dispatchShortcutAction(id)) continue
    event.preventDefault()
    if (isInText) return true
    if (isStep) steppingKey = event.code
    const paneId = getActivePaneId()
    if (paneId !== before) {
      // What is typed next is meant for what has come.
      takeKeyboardFromPage()
      if (isFocusPulseShortcut(id)) leadTo(paneId)
    }
    return true
  }
  // Where the key makes nothing new of another kind, it begins a thread as in a prompt.
  // Beside tasks it means another one of those, and what is written next would be an order to an agent.
  // Nor does a menu tell what it lies over, such as the dialog for a new task.
  const isElsewhere =
    scopes.some(scope => scope.startsWith('task')) ||
    !!(event.target as Partial<Element>).closest?.('[role="menu"]')
  const isForTerminal = isInTerminalPane(event.target) && !isAtRest(before)
  if (isElsewhere || isForTerminal || areShortcutsBlockedByModal()) return false
  // Just after the start the board in front may not be there to hear it, nor the task that was just made.
  const pane = useVelmora().getPaneBinding(before ?? '')
  const isNowhere =
    isPageLevelTarget(event.target) || (event.target as Element).matches('[data-shortcut-pane]')
  const isAtTasks = isNowhere && (pane?.kind === 'taskBoard' || pane?.kind === 'task')
  if (isAtTasks && findShortcutActionsForEvent(event, bindings, ['taskBoard'], gates).includes('newTask')) {
    event.preventDefault()
    noteNewByKey('task')
    void useVelmora().openNewTaskPane(pane.projectId)
    return true
  }
  if (!findShortcutActionsForEvent(event, bindings, ['aiPanePrompt'], gates).includes(NEW_THREAD))
    return false
  event.preventDefault()
  noteNewByKey('thread')
  return dispatchShortcutAction(NEW_THREAD)
}

/** Listens for the whole page. Terminals hand over their keys themselves, before their program gets them. */
export function useShortcutDispatcher(): void {
  loadKeyboardLayoutMap()
  offerCommands(Object.keys(getDispatcher().handlers))
  watch(() => useShortcutBindings().value.captureAnnotatedScreenshot, syncGlobalShortcutBinding, {
    immediate: true,
  })
  setShortcutHandler(event => {
    if (handKeyToRow(event, useShortcutBindings().value)) return true
    if (event.target instanceof Element && event.target.closest('[data-terminal-surface] .xterm'))
      return false
    const isHandled = handleShortcutEvent(event)
    // The keys that take steps back are among the others.
    if (!event.ctrlKey && !event.metaKey && !MODIFIERS.includes(event.key)) noteWork(event)
    return isHandled
  })
  const endWalk = ({ key }: KeyboardEvent) =>
    key !== 'Shift' && MODIFIERS.includes(key) && useVelmora().endRecentTabWalk()
  useEventListener(window, 'keyup', endWalk, { capture: true })
  const noteArrival = ({ target, timeStamp }: Event) => {
    arrivedAt = timeStamp
    arrivedIn = { field: target, text: textOf(target), isByPress: timeStamp - pointedAt < PRESS_MS }
  }
  useEventListener(window, 'focusin', noteArrival, { capture: true })
  const noteInput = (event: Event) => {
    // Some write without a key that is heard here, as by dictation.
    arrivedAt = -Infinity
    noteWriting(event)
  }
  useEventListener(window, 'input', noteInput, { capture: true })
  useEventListener(window, 'click', noteWork, { capture: true })
  const notePress = (event: Event) => {
    notePressOn(event.target)
    leaveMenuRow(event)
    steppingKey = null
    pressedAt = event.timeStamp
    pointedAt = event.timeStamp
    if (event.target instanceof Element && event.target.closest(FIELDS) === arrivedIn.field)
      arrivedIn.isByPress = true
  }
  useEventListener(window, 'pointerdown', notePress, { capture: true })
  useEventListener(window, 'mouseup', event => handleNavigationMouseButton(event, dispatchShortcutAction), {
    capture: true,
  })
  useEventListener(window, 'wheel', createAltWheelNavigation(dispatchShortcutAction), {
    capture: true,
    passive: false,
  })
}
