/** What a command is where the person is now. */
export interface CommandOffer {
  /** What it would act on, in place of its general name. */
  label?: string
  /** Why there is nothing to do now. */
  obstacle?: string
}
/** Answers whether it acted; else the next command on the same key has its turn. */
export interface ShortcutHandler {
  (): boolean
  /** Null where the command has no place. Only what can be asked is offered by its name. */
  offer?: () => CommandOffer | null
}

type Nothing = false | null | undefined | 0 | ''
/** Acts on what it finds, and can be asked before whether there is anything. Without an obstacle it has no place then. */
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

/** Leaves it to whoever has the command where the person is. */
export function forwardTo(find: () => ShortcutHandler | null | undefined): ShortcutHandler {
  const offer = (): CommandOffer | null => {
    const found = find()
    return found ? (found.offer ? found.offer() : {}) : null
  }
  return Object.assign(() => find()?.() ?? false, { offer })
}
