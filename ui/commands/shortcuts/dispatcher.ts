import { useEventListener } from '@vueuse/core'
import { ref } from 'vue'
import { getShortcutFeatureGates } from '@/settings/shortcuts/shortcut-environment.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { emptyPaneHandlers } from './handlers/empty-pane.ts'
import { environmentHandlers } from './handlers/environments.ts'
import { explorerHandlers } from './handlers/explorer.ts'
import { globalHandlers } from './handlers/global.ts'
import { paneHandlers } from './handlers/panes.ts'
import { spaceHandlers } from './handlers/spaces.ts'
import { tabHandlers } from './handlers/tabs.ts'
import type { ShortcutHandlers } from './handlers/types.ts'
import {
  conflictsWithShellCtrlKeys,
  findShortcutActionsForEvent,
  loadKeyboardLayoutMap,
} from './key-events.ts'
import { keyboardFocusPulse } from './registries.ts'
import { resolveShortcutScopes } from './scope-resolution.ts'
import { useShortcutBindings } from './shortcut-labels.ts'

/** A feature adds its group. */
const GROUPS = [
  globalHandlers,
  paneHandlers,
  tabHandlers,
  explorerHandlers,
  environmentHandlers,
  spaceHandlers,
  emptyPaneHandlers,
]

/** The commands that lead to another pane. */
const NAVIGATION =
  /^(focusPane|switchStackTab|goTo|cycleRecent|navigate(Back|Forward)|(next|previous)WorkspaceTab)/

let handlers: ShortcutHandlers | undefined
const getHandlers = () => (handlers ??= Object.assign({}, ...GROUPS.map(group => group(useVelmora()))))

/** True while the editor of shortcuts listens for keys itself. */
export const isCapturingShortcut = ref(false)

/** Whether a command exists here that a person could call. */
export function hasShortcutHandler(id: string): boolean {
  return Object.hasOwn(getHandlers(), id)
}
export function dispatchShortcutAction(id: string): boolean {
  return getHandlers()[id]?.() ?? false
}

/** Runs the first command that the key means here and that has something to do; gives whether there was one. */
export function handleShortcutEvent(event: KeyboardEvent, { inTerminal = false } = {}): boolean {
  if (isCapturingShortcut.value || event.defaultPrevented || event.repeat || event.isComposing) return false
  const { state, activePaneId } = useVelmora()
  const before = activePaneId.value
  const bindings = useShortcutBindings().value
  const scopes = resolveShortcutScopes(event.target, { treatAsNonEditable: inTerminal })
  const gating = getShortcutFeatureGates(state.settings)
  for (const id of findShortcutActionsForEvent(event, bindings, scopes, gating)) {
    const isForShell = inTerminal && state.settings.terminalShellCtrlKeys
    if (isForShell && conflictsWithShellCtrlKeys(id, bindings[id]!)) continue
    if (!dispatchShortcutAction(id)) continue
    event.preventDefault()
    const paneId = activePaneId.value
    if (paneId && paneId !== before && NAVIGATION.test(id)) keyboardFocusPulse.value = { paneId }
    return true
  }
  return false
}

/** Listens for the whole page. Terminals hand over their keys themselves, before their program gets them. */
export function useShortcutDispatcher(): void {
  loadKeyboardLayoutMap()
  useEventListener(
    window,
    'keydown',
    event => {
      if (event.target instanceof Element && event.target.closest('[data-terminal-surface] .xterm')) return
      if (handleShortcutEvent(event)) event.stopPropagation()
    },
    { capture: true },
  )
  useEventListener(window, 'mouseup', event => {
    const id = { 3: 'navigateBack', 4: 'navigateForward' }[event.button]
    if (id && dispatchShortcutAction(id)) event.preventDefault()
  })
}
