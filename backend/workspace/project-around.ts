import { basename, dirname, join, relative } from 'node:path'
import type { Project } from '@shared/contract/workspace.ts'
import { isPathInside } from '@shared/paths.ts'
import { findGitDir, followFile } from '../git/branch-of-folder.ts'
import type { Documents } from '../storage/documents.ts'
import { listProjects } from './app-data.ts'
import { findGitFolder } from './git-folder.ts'

/** Finds the main checkout by the folder that all worktrees of a repository share. */
function findMainCheckout(projects: readonly Project[], shared: string): string {
  if (basename(shared) === '.git') return dirname(shared)
  // In submodules, and after `git init --separate-git-dir`, that folder is elsewhere.
  const roots = projects.flatMap(({ path }) => dirname(findGitFolder(path) ?? '') || [])
  return roots.find(root => findGitDir(root) === shared) ?? dirname(shared)
}
/** Returns the path in the main checkout that corresponds to one in a worktree. */
function inMainCheckout(projects: readonly Project[], path: string): string {
  const git = findGitFolder(path)
  const gitDir = git && findGitDir(dirname(git))
  const shared = gitDir && followFile(gitDir, 'commondir')
  if (!shared || shared === gitDir) return path
  return join(findMainCheckout(projects, shared), relative(dirname(git), path))
}

/** Returns the project that a worktree belongs to. Null for any other folder, and if the folder is a project itself. */
export function findWorktreeProject(documents: Documents, folder: string): Project | null {
  const projects = listProjects(documents)
  if (projects.some(({ path }) => path === folder) || inMainCheckout(projects, folder) === folder) return null
  return findProjectAround(documents, folder) ?? null
}

/** Returns the project that contains a folder. For a folder in a worktree, that is the project of the main checkout. */
export function findProjectAround(documents: Documents, folder: string): Project | undefined {
  const projects = listProjects(documents)
  const place = inMainCheckout(projects, folder)
  return projects
    .filter(({ path }) => isPathInside(place, path))
    .toSorted((a, b) => b.path.length - a.path.length)[0]
}
