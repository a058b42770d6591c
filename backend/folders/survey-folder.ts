import { type Dirent, lstatSync, readdirSync } from 'node:fs'
import { type Entry, readEntriesSync } from '@system/files.ts'

/** A path. If one of its names isn't UTF-8, it is kept as bytes, because it couldn't be found again as text. */
export type Place = string | Buffer

export function listEntries(place: Place): { name: Place; isFolder: boolean }[] {
  const describe = (entry: Entry | Dirent<Buffer>) => ({
    name: entry.name as Place,
    isFolder: entry.isDirectory(),
  })
  const entries = typeof place === 'string' ? readEntriesSync(place) : null
  if (entries?.every(({ name }) => !name.includes('\uFFFD'))) return entries.map(describe)
  const named = readdirSync(place, { withFileTypes: true, encoding: 'buffer' as never })
  return (named as unknown as Dirent<Buffer>[]).map(describe)
}
export function joinPlace(folder: Place, name: Place): Place {
  return typeof folder === 'string' && typeof name === 'string'
    ? `${folder}/${name}`
    : Buffer.concat([Buffer.from(folder), Buffer.from('/'), Buffer.from(name)])
}

/**
 * Visits a folder and all folders in it, each before those that it contains. `open` is called before a folder is read. Links
 * aren't followed.
 */
export function* walkFolders(
  folder: string,
  open?: (place: Place) => void,
): Generator<{ place: Place; names: readonly Place[] }> {
  const waiting: Place[] = [folder]
  while (waiting.length) {
    const place = waiting.pop()!
    open?.(place)
    const entries = listEntries(place)
    yield { place, names: entries.map(({ name }) => name) }
    for (const { name, isFolder } of entries) if (isFolder) waiting.push(joinPlace(place, name))
  }
}

export interface FolderSurvey {
  repositories: string[]
  /** A folder that belongs to another user, as containers leave behind. It can't be deleted. Null if there is none. */
  foreign: string | null
}
export function surveyFolder(folder: string): FolderSurvey {
  const survey: FolderSurvey = { repositories: [], foreign: null }
  const user = process.getuid?.()
  const noteOwner = (place: Place) => {
    if (user && !survey.foreign && lstatSync(place).uid !== user) survey.foreign = place.toString()
  }
  try {
    for (const { place, names } of walkFolders(folder, noteOwner))
      if (place !== folder && names.includes('.git')) survey.repositories.push(place.toString())
  } catch (error) {
    // A folder of another user may not be readable. That is no error, because it prevents the removal anyway.
    if (!survey.foreign) throw error
  }
  return survey
}
