import { parse, type TomlTable } from 'smol-toml'

/** Reads a TOML file. Numbers of any size are accepted, because a file with a large one may still name scripts. */
export const readToml = (text: string): TomlTable => parse(text, { integersAsBigInt: 'asNeeded' })

/** Returns the table below these keys. Empty if there is none. */
export function tableAt(table: TomlTable, ...keys: string[]): TomlTable {
  const found = keys.reduce<unknown>((outer, key) => (outer as TomlTable | undefined)?.[key], table)
  return found && typeof found === 'object' && !Array.isArray(found) ? (found as TomlTable) : {}
}

/** Returns the `name` that a table gives to a package or program. */
export const nameIn = ({ name }: TomlTable): string | undefined =>
  typeof name === 'string' ? name : undefined
