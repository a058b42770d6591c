const PREFIX = 'script:'

/** The given id, then its other form: with or without the prefix of runtime keys. */
export function scriptIdAliases(id: string): [string, string] {
  return [id, id.startsWith(PREFIX) ? id.slice(PREFIX.length) : PREFIX + id]
}
export const scriptInboxKey = (runtimeKey: string): string =>
  runtimeKey.startsWith(PREFIX) ? runtimeKey : PREFIX + runtimeKey
/** The form of the id that the map contains, or the given one if it contains none. */
export function findScriptKey(map: Readonly<Record<string, unknown>>, id: string): string {
  // `in` is needed for reactivity: Vue doesn't track `Object.hasOwn`.
  return scriptIdAliases(id).find(alias => alias in map && Object.hasOwn(map, alias)) ?? id
}
