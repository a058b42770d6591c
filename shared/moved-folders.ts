import { escapePattern } from './escape-pattern.ts'

/**
 * New paths of moved folders, by their old paths. A folder that stayed while its parent folder moved is listed with its own path.
 */
export type FolderMoves = Record<string, string>

const asJson = (path: string) => JSON.stringify(path).slice(1, -1)
/**
 * Returns a function that replaces moved folders in a text: in a path, in an id that contains a path, and in JSON wherever a string
 * begins with a path.
 */
export function renameFolders(moves: FolderMoves): (text: string) => string {
  const names = new Map(
    Object.entries(moves).flatMap(([from, to]) => [[asJson(from), asJson(to)] as const, [from, to]]),
  )
  const longestFirst = [...names.keys()].toSorted((one, other) => other.length - one.length)
  const folder = `(?:${longestFirst.map(escapePattern).join('|')})`
  // A terminal's key may contain a folder between two colons.
  const known = new RegExp(`(?<=^|[":])${folder}(?=[/\\\\"]|$)|(?<=:)${folder}(?=:)`, 'g')
  return text => text.replace(known, name => names.get(name)!)
}
/**
 * Returns a function that replaces moved folders in a record. A record without any is returned itself, so that callers can tell if
 * it has changed.
 */
export function moveRecords(moves: FolderMoves): <T>(record: T) => T {
  const rename = renameFolders(moves)
  return record => {
    const text = JSON.stringify(record) as string | undefined
    const moved = text && rename(text)
    return moved === text ? record : (JSON.parse(moved!) as typeof record)
  }
}
