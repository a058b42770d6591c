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

/** For what always has something to do; a failure is told by the page. */
export function handledAction(store: Velmora, act: () => unknown): ShortcutHandler {
  return () => {
    void attempt(store.state, act)
    return true
  }
}

/** For what acts on the workspace or a whole tab of it. */
export const workspaceAction = (store: Velmora, act: () => unknown): ShortcutHandler =>
  handledAction(store, () => {
    showWorkspace(store)
    return act()
  })

/** For what leads to another place to write in, which may take a moment to open. */
export function openingAction(store: Velmora, open: () => unknown): ShortcutHandler {
  return () => {
    void attempt(store.state, open)
    return true
  }
}

/** For what would go on behind an open dialog: the dialog keeps the key. */
export function handledActionOutsideModal(act: () => void): ShortcutHandler {
  return () => {
    if (areShortcutsBlockedByModal()) return false
    act()
    return true
  }
}

/** Commands that the active pane carries out itself, by the verb of its handle; one without the verb declines. */
export function forwardVerbs<T extends object>(
  target: ShortcutTarget,
  registry: KeyedRegistry<T>,
  commands: { [verb in keyof T]?: string },
): ShortcutHandlerMap {
  return Object.fromEntries(
    Object.entries<string>(commands as Record<string, string>).map(([verb, command]) => [
      command,
      forwardTo(() => {
        const handle = registry.get(target.getVisiblePane()?.paneId) as Record<string, ShortcutHandler> | null
        return handle?.[verb]
      }),
    ]),
  )
}
