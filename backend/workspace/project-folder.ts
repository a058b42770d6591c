import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { Project } from '@shared/contract/workspace.ts'
import { isWriteRefusal } from '../storage/explain-failure.ts'
import type { Documents } from '../storage/documents.ts'

/** Kind of the records that name the folder in which a project's repository was last seen, by its number in the file system. */
const SEEN = 'repository-folder'

const look = (path: string) => stat(path).catch(() => null)

/**
 * Tells if a project's folder is there. After a folder was renamed, a program that still runs may make a new one at the old path.
 * That isn't the project's, because it lacks the repository.
 */
export async function hasFolder(documents: Documents, { id, path }: Project): Promise<boolean> {
  const [folder, repository] = await Promise.all([look(path), look(join(path, '.git'))])
  if (!folder?.isDirectory()) return false
  const seen = documents.get<number>(SEEN, id)
  try {
    if (repository && seen !== folder.ino) documents.put(SEEN, id, folder.ino)
  } catch (error) {
    // On a full disk, missing folders are still found. The next check writes the record.
    if (!isWriteRefusal(error)) throw error
  }
  return repository !== null || seen === undefined || seen === folder.ino
}
/** Accepts whatever folder a project has now, because the person has chosen it. */
export const acceptFolder = (documents: Documents, projectId: string): void =>
  documents.delete(SEEN, projectId)
