import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { Project } from '@shared/contract/workspace.ts'
import { isWriteRefusal } from '../storage/explain-failure.ts'
import type { Documents } from '../storage/documents.ts'
import { listProjects } from './app-data.ts'
import { findNearest } from './project-around.ts'

/** Kind of records with the inode number of each project's folder, from when it last contained a repository. */
const SEEN = 'repository-folder'

const look = (path: string) => stat(path).catch(() => null)

/**
 * Tells if a project's folder exists. After the folder was renamed, a program that still runs may create another one at the old
 * path. That folder doesn't count, because it lacks the repository.
 */
export async function hasFolder(documents: Documents, { id, path }: Project): Promise<boolean> {
  const [folder, repository] = await Promise.all([look(path), look(join(path, '.git'))])
  if (!folder?.isDirectory()) return false
  const seen = documents.get<number>(SEEN, id)
  try {
    if (repository && seen !== folder.ino) documents.put(SEEN, id, folder.ino)
  } catch (error) {
    // The check itself works on a full disk, too. The next one writes the record.
    if (!isWriteRefusal(error)) throw error
  }
  return repository !== null || seen === undefined || seen === folder.ino
}
/** Throws if a project's folder is missing, before anything is written to a folder that only looks like it. */
export async function requireFolderOf(documents: Documents, project: Project): Promise<void> {
  if (!(await hasFolder(documents, project)))
    throw new Error(`The folder ${project.path} is missing. Locate it, or remove the project.`)
}
/**
 * Does the same for the project that contains a path. Called before a program is started there, because a folder that only took
 * the place of a renamed project may contain the same subfolders.
 */
export async function requireProjectFolder(documents: Documents, path: string): Promise<void> {
  const project = findNearest(listProjects(documents), path)
  if (project) await requireFolderOf(documents, project)
}
/** Accepts the project's current folder, even without a repository, because the person has chosen it. */
export const acceptFolder = (documents: Documents, projectId: string): void =>
  documents.delete(SEEN, projectId)
