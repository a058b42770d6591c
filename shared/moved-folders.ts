/** The new paths of folders that were moved, by their old ones. A folder that stays is named, too, if one around it was moved. */
export type FolderMoves = Record<string, string>

const escapePattern = (text: string) => text.replace(/[$()*+.?[\\\]^{|}]/g, '\\$&')
const asJson = (path: string) => JSON.stringify(path).slice(1, -1)
/** Returns a function that renames folders in a path, in an id that contains one, and wherever a text in JSON begins with one. */
export function renameFolders(moves: FolderMoves): (text: string) => string {
  const names = new Map(
    Object.entries(moves).flatMap(([from, to]) => [[asJson(from), asJson(to)] as const, [from, to]]),
  )
  const longestFirst = [...names.keys()].toSorted((one, other) => other.length - one.length)
  const folder = `(?:${longestFirst.map(escapePattern).join('|')})`
  // In the key of a terminal, a folder may stand between two colons.
  const known = new RegExp(`(?<=^|[":])${folder}(?=[/\\\\"]|$)|(?<=:)${folder}(?=:)`, 'g')
  return text => text.replace(known, name => names.get(name)!)
}
/** Returns a function that renames folders in a record. A record that names none of them is returned itself. */
export function moveRecords(moves: FolderMoves): <T>(record: T) => T {
  const rename = renameFolders(moves)
  return record => {
    const text = JSON.stringify(record) as string | undefined
    const moved = text && rename(text)
    return moved === text ? record : (JSON.parse(moved!) as typeof record)
  }
}
