/** Whether and how a command is available at the current focus. */
export interface CommandOffer {
  /** Names what the command would act on, in place of the general label. */
  label?: string
  /** Why the command is disabled. */
  obstacle?: string
}
/** Returns whether it did something; otherwise the next command on the same key is tried. */
export interface ShortcutHandler {
  (): boolean
  /** Null if the command isn't available here. Commands without `offer` aren't listed in the palette. */
  offer?: () => CommandOffer | null
}

type Nothing = false | null | undefined | 0 | ''
/**
 * Creates a handler that acts on the result of `find`. If there is none, `obstacle` lists the command as disabled; without it the
 * command isn't listed.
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

/** Creates a handler that delegates to the current one, such as that of the active pane. */
export function forwardTo(find: () => ShortcutHandler | null | undefined): ShortcutHandler {
  const offer = (): CommandOffer | null => {
    const found = find()
    return found ? (found.offer ? found.offer() : {}) : null
  }
  return Object.assign(() => find()?.() ?? false, { offer })
}
