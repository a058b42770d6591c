export interface NamedThing {
  /** Things with the same key are one. */
  key: string
  name: string
  /** What may tell it from others of the same name, such as its package; what people know best stands first. */
  details: readonly string[]
}

function groupBy(
  things: readonly NamedThing[],
  textOf: (thing: NamedThing) => string,
): [string, NamedThing[]][] {
  const groups = new Map<string, NamedThing[]>()
  for (const thing of things) groups.set(textOf(thing), [...(groups.get(textOf(thing)) ?? []), thing])
  return [...groups]
}

/**
 * A name for each key. Where things share one they get what tells them apart, and a number if nothing does. By the names
 * that they had `before` each keeps its number, whatever opens or closes beside it.
 */
export function distinctNames(
  things: readonly NamedThing[],
  before?: ReadonlyMap<string, string>,
): Map<string, string> {
  const names = new Map<string, string>()
  function number(group: readonly NamedThing[]): void {
    const { name } = group[0]!
    const isNumbered = (old: string) => old === name || /^ \d+$/.test(old.replace(name, ''))
    const taken = new Set<string>()
    for (const { key } of group) {
      const old = before?.get(key)
      if (old && group.length > 1 && isNumbered(old) && !taken.has(old)) names.set(key, old)
      taken.add(names.get(key) ?? '')
    }
    let next = 1
    for (const { key } of group) {
      if (names.has(key)) continue
      while (taken.has(next > 1 ? `${name} ${next}` : name)) next++
      names.set(key, next > 1 ? `${name} ${next}` : name)
      next++
    }
  }
  function settle(group: readonly NamedThing[], level: number): void {
    if (group.length < 2 || group.every(({ details }) => level >= details.length)) return number(group)
    const parts = groupBy(group, ({ details }) => details[level] ?? '')
    for (const [detail, part] of parts) {
      const tellsApart = parts.length > 1 && detail
      settle(
        tellsApart ? part.map(thing => ({ ...thing, name: `${thing.name} · ${detail}` })) : part,
        level + 1,
      )
    }
  }
  const unique = [...new Map(things.map(thing => [thing.key, thing])).values()]
  for (const [, group] of groupBy(unique, ({ name }) => name)) settle(group, 0)
  return names
}
