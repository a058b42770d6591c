const MAX_IDS = 64
const MAX_ID_LENGTH = 280

/** Sanitizes a list of ids from outside: removes duplicates, and limits their length and number. */
export function normalizeIdList(raw: unknown): string[] {
  const texts = (Array.isArray(raw) ? raw : []).filter(
    (id): id is string => typeof id === 'string' && id.length > 0 && id.length <= MAX_ID_LENGTH,
  )
  return [...new Set(texts)].slice(0, MAX_IDS)
}
export function filterKnownIds(raw: unknown, isKnown: (id: string) => boolean): string[] {
  const texts = (Array.isArray(raw) ? raw : []).filter(
    (id): id is string => typeof id === 'string' && isKnown(id),
  )
  return [...new Set(texts)]
}
export function knownIdOrNull(value: unknown, known: ReadonlySet<string>): string | null {
  return typeof value === 'string' && known.has(value) ? value : null
}
/** Converts a numeric id to a number, because the backend stores such ids as numbers. */
export function coerceNumericId(text: string | null | undefined): string | number | null {
  if (!text) return null
  const number = Number(text)
  return Number.isSafeInteger(number) && String(number) === text && number >= 0 ? number : text
}
export function toggleListMember<T>(list: readonly T[], member: T, present: boolean): T[] {
  const others = list.filter(other => other !== member)
  return present ? [...others, member] : others
}

export function toggleListItem<T>(list: readonly T[], item: T): T[] {
  return toggleListMember(list, item, !list.includes(item))
}
export function sameList(a: readonly unknown[], b: readonly unknown[]): boolean {
  return a.length === b.length && a.every((item, index) => item === b[index])
}

/** The known ids in their current order, then new ones. */
export function mergeOrder(order: readonly string[], ids: readonly string[]): string[] {
  const known = new Set(ids)
  return [...new Set([...order.filter(id => known.has(id)), ...ids])]
}

export type DropPosition = 'before' | 'after'

/** Moves an item before or after another one. Returns the same list if there is nothing to move. */
export function moveListItem<T, K>(
  list: T[],
  keyOf: (item: T) => K,
  from: K,
  to: K,
  position: DropPosition,
): T[] {
  const moving = list.find(item => keyOf(item) === from)
  const rest = list.filter(item => item !== moving)
  const target = rest.findIndex(item => keyOf(item) === to)
  if (from === to || moving === undefined || target < 0) return list
  return rest.toSpliced(target + (position === 'after' ? 1 : 0), 0, moving)
}
export function verticalDropPosition(
  event: Pick<MouseEvent, 'clientY'>,
  target: EventTarget | null,
): DropPosition {
  if (!(target instanceof Element)) return 'after'
  const { top, height } = target.getBoundingClientRect()
  return event.clientY <= top + height / 2 ? 'before' : 'after'
}
export function horizontalDropPosition(
  event: Pick<MouseEvent, 'clientX'>,
  target: EventTarget | null,
): DropPosition {
  if (!(target instanceof Element)) return 'after'
  const { left, width } = target.getBoundingClientRect()
  return event.clientX <= left + width / 2 ? 'before' : 'after'
}
