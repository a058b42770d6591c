export interface NamedThing {
  /** Entries with the same key get the same name. */
  key: string
  name: string
  /** Names are numbered separately for each kind, so a git pane "shop" doesn't turn the first terminal into "shop 2". */
  kind?: string
  /**
   * Details that distinguish the name from equal ones, such as the package of a script. The most familiar detail comes first.
   */
  details: readonly string[]
}

export function groupBy<Item, Key>(items: readonly Item[], keyOf: (item: Item) => Key): Map<Key, Item[]> {
  const groups = new Map<Key, Item[]>()
  for (const item of items) {
    const key = keyOf(item)
    const group = groups.get(key)
    if (group) group.push(item)
    else groups.set(key, [item])
  }
  return groups
}

/**
 * A distinct name for each key. Equal names get a detail that distinguishes them, or else a number, which they keep as long as
 * `before` contains it.
 */
export function distinctNames(
  things: readonly NamedThing[],
  before: ReadonlyMap<string, string> = new Map(),
): Map<string, string> {
  const names = new Map<string, string>()
  function number(group: readonly NamedThing[]): void {
    const used = new Set<string>()
    const isNumbered = ({ key, name }: NamedThing) =>
      /^(?: \d+)?$/.test(before.get(key)?.replace(name, '') ?? 'new')
    for (const thing of [...group.filter(isNumbered), ...group.filter(one => !isNumbered(one))]) {
      let text = isNumbered(thing) ? before.get(thing.key)! : thing.name
      for (let count = 2; used.has(text); count++) text = `${thing.name} ${count}`
      used.add(text)
      names.set(thing.key, text)
    }
  }
  function settle(group: readonly NamedThing[], level: number): void {
    if (group.length < 2 || group.every(({ details }) => level >= details.length)) return number(group)
    const parts = groupBy(group, ({ details }) => details[level] ?? '')
    for (const [detail, part] of parts) {
      const tellsApart = parts.size > 1 && detail
      settle(
        tellsApart ? part.map(thing => ({ ...thing, name: `${thing.name} · ${detail}` })) : part,
        level + 1,
      )
    }
  }
  const unique = [...new Map(things.map(thing => [thing.key, thing])).values()]
  for (const [, group] of groupBy(unique, ({ kind, name }) => `${kind}\n${name}`)) settle(group, 0)
  return names
}
