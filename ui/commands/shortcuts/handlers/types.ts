import type { ShortcutCommandId } from '@/settings/shortcuts/shortcut-commands.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import { areShortcutsBlockedByModal } from '../modal-tracker.ts'
import { forwardTo, type ShortcutHandler } from '../command-offer.ts'
import type { KeyedRegistry } from '../registries.ts'
import { showWorkspace, type ShortcutTarget } from '../shortcut-target.ts'
import { attempt } from '@/store/app/attempt.ts'

export type { ShortcutHandler }
export type ShortcutHandlerMap = Partial<Record<ShortcutCommandId, ShortcutHandler>>
export type ShortcutHandlerGroup = (store: Velmora, target: ShortcutTarget) => ShortcutHandlerMap

/**
 * Creates a handler for an action that is always possible. If the action fails, an error is shown. The palette lists such commands
 * only by items of its own (`ui/commands/palette/providers/`).
 */
export function handledAction(store: Velmora, act: () => unknown): ShortcutHandler {
  return () => {
    void attempt(store.state, act)
    return true
  }
}

/** Creates a handler that first shows the panes, if the inbox or another pane covers them, and then acts. */
export const workspaceAction = (store: Velmora, act: () => unknown): ShortcutHandler =>
  handledAction(store, () => {
    showWorkspace(store)
    return act()
  })

/** Creates a handler that does nothing while a dialog is open. The dialog then gets the key. */
export function handledActionOutsideModal(act: () => void): ShortcutHandler {
  return () => {
    if (areShortcutsBlockedByModal()) return false
    act()
    return true
  }
}

/**
 * Creates handlers that call functions of the active pane. `commands` names the command for each function. If the pane lacks the
 * function, the command does nothing.
 */
export function forwardVerbs<T extends object>(
  target: ShortcutTarget,
  registry: KeyedRegistry<T>,
  commands: { [verb in keyof T]?: ShortcutCommandId },
): ShortcutHandlerMap {
  return Object.fromEntries(
    Object.entries(commands as Record<string, ShortcutCommandId>).map(([verb, command]) => [
      command,
      forwardTo(() => {
        const handle = registry.get(target.getVisiblePane()?.paneId) as Record<string, ShortcutHandler> | null
        return handle?.[verb]
      }),
    ]),
  )
}
