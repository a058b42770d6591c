import { basename, dirname, join, relative } from 'node:path'
import type { Project } from '@shared/contract/workspace.ts'
import { isPathInside } from '@shared/paths.ts'
import { isAnswering } from '../answering-folders.ts'
import { findGitDir, findRepositoryFolder, followFile } from '../git/branch-of-folder.ts'
import type { Documents } from '../storage/documents.ts'
import { listProjects } from './app-data.ts'
import { findGitFolder } from './git-folder.ts'

/** Returns the nearest of the projects that contain a path. */
export const findNearest = (projects: readonly Project[], place: string): Project | undefined =>
  projects
    .filter(({ path }) => isPathInside(place, path))
    .toSorted((a, b) => b.path.length - a.path.length)[0]

/**
 * Finds the main checkout by the folder that all worktrees of a repository share. A bare repository has none, so one of its
 * worktrees that is a project takes that place.
 */
function findMainCheckout(projects: readonly Project[], shared: string): string {
  if (basename(shared) === '.git' && findNearest(projects, dirname(shared))) return dirname(shared)
  // In submodules, and after `git init --separate-git-dir`, that folder is elsewhere. And on Windows, the project's path has the letter
  // of a network drive, while git names the drive's address.
  const roots = projects.flatMap(
    ({ path }) => (isAnswering(path) && dirname(findGitFolder(path) ?? '')) || [],
  )
  const isMain = (root: string) => findGitDir(root) === shared
  return roots.find(isMain) ?? roots.find(root => findRepositoryFolder(root) === shared) ?? dirname(shared)
}
/** Returns the path in the main checkout that corresponds to one in a worktree. */
function inMainCheckout(projects: readonly Project[], path: string): string {
  const git = findGitFolder(path)
  // A worktree, or a folder in one, can be a project itself.
  const own = git && findNearest(projects, path)
  if (own && isPathInside(own.path, dirname(git))) return path
  const gitDir = git && findGitDir(dirname(git))
  const shared = gitDir && followFile(gitDir, 'commondir')
  if (!shared || shared === gitDir) return path
  return join(findMainCheckout(projects, shared), relative(dirname(git), path))
}

/** Returns the project that a worktree belongs to. Null for any other folder, and if the folder is in a project itself. */
export function findWorktreeProject(documents: Documents, folder: string): Project | null {
  const projects = listProjects(documents)
  const place = inMainCheckout(projects, folder)
  return place === folder ? null : (findNearest(projects, place) ?? null)
}

/** Returns the project that contains a folder. For a folder in a worktree, that is the project of the main checkout. */
export function findProjectAround(documents: Documents, folder: string): Project | undefined {
  const projects = listProjects(documents)
  return findNearest(projects, inMainCheckout(projects, folder))
}
