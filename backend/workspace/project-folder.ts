import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { Project } from '@shared/contract/workspace.ts'
import { isWriteRefusal } from '../storage/explain-failure.ts'
import type { Documents } from '../storage/documents.ts'
import { listProjects } from './app-data.ts'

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
/** Throws if a path is that of a project whose folder is missing, before anything is written to a folder that only looks like it. */
export async function requireProjectFolder(documents: Documents, path: string): Promise<void> {
  const project = listProjects(documents).find(known => known.path === path)
  if (project && !(await hasFolder(documents, project)))
    throw new Error(`The folder ${path} is missing. Locate it, or remove the project.`)
}
/** Accepts whatever folder a project has now, because the person has chosen it. */
export const acceptFolder = (documents: Documents, projectId: string): void =>
  documents.delete(SEEN, projectId)
