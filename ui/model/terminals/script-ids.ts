const PREFIX = 'script:'

/** A script's id as it is, and in its other spelling: with or without the prefix of runtime keys. */
export function scriptIdAliases(id: string): [string, string] {
  return [id, id.startsWith(PREFIX) ? id.slice(PREFIX.length) : PREFIX + id]
}
/** The inbox's item for what has run in a terminal. */
export const scriptInboxKey = (runtimeKey: string): string =>
  runtimeKey.startsWith(PREFIX) ? runtimeKey : PREFIX + runtimeKey
/** The spelling under which a map holds the script; the given one when it doesn't. */
export function findScriptKey(map: Readonly<Record<string, unknown>>, id: string): string {
  // Only `in` is seen by what has to follow the map's changes.
  return scriptIdAliases(id).find(alias => alias in map && Object.hasOwn(map, alias)) ?? id
}
