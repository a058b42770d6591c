/** Texts of a command in the command palette, which depend on the focus. */
export interface CommandOffer {
  /** Says on what the command would act. Shown in place of its general label. */
  label?: string
  /** Why the command isn't possible now. It is then shown as disabled. */
  obstacle?: string
}
/** Runs a command. Returns false if there was nothing to do; the next command with the same shortcut is then tried. */
export interface ShortcutHandler {
  (): boolean
  /**
   * Tells the command palette whether the command is available. Null if it isn't. Commands without this function aren't listed.
   */
  offer?: () => CommandOffer | null
}

type Nothing = false | null | undefined | 0 | ''
/**
 * Creates a handler that acts on what `find` returns. If that is nothing, the palette shows the command as disabled for the
 * reason `obstacle`. Without a reason, it doesn't list the command.
 */
export function actOn<T>(
  find: () => T | Nothing,
  act: (found: T) => unknown,
  { obstacle, name }: { obstacle?: string; name?: (found: T) => string | undefined } = {},
): ShortcutHandler {
  const handler = () => {
    const found = find()
    if (found) act(found)
    return !!found
  }
  const offer = (): CommandOffer | null => {
    const found = find()
    if (found) return { label: name?.(found) }
    return obstacle === undefined ? null : { obstacle }
  }
  return Object.assign(handler, { offer })
}

/** Creates a handler that calls another one, for example that of the active pane. */
export function forwardTo(find: () => ShortcutHandler | null | undefined): ShortcutHandler {
  const offer = (): CommandOffer | null => {
    const found = find()
    return found ? (found.offer ? found.offer() : {}) : null
  }
  return Object.assign(() => find()?.() ?? false, { offer })
}
