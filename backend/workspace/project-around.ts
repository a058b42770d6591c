import { dirname, join, relative } from 'node:path'
import type { Project } from '@shared/contract/workspace.ts'
import { isPathInside } from '@shared/paths.ts'
import { readPlainFileSync } from '../read-plain-file.ts'
import type { Documents } from '../storage/documents.ts'
import { listProjects } from './app-data.ts'
import { findGitFolder } from './git-folder.ts'

const MAX_GIT_FILE = 4096

/** Returns the path in the main checkout that corresponds to one in a worktree. */
function inMainCheckout(path: string): string {
  const git = findGitFolder(path)
  if (!git) return path
  let link = ''
  try {
    link = String(readPlainFileSync(git, MAX_GIT_FILE) ?? '')
  } catch {}
  const [, main] = /^gitdir: (.+)[/\\]\.git[/\\]worktrees[/\\][^/\\]+$/m.exec(link) ?? []
  return main ? join(main, relative(dirname(git), path)) : path
}

/** Returns the project that a worktree belongs to. Null for any other folder, and if the folder is a project itself. */
export function findWorktreeProject(documents: Documents, folder: string): Project | null {
  const isProject = listProjects(documents).some(({ path }) => path === folder)
  if (isProject || inMainCheckout(folder) === folder) return null
  return findProjectAround(documents, folder) ?? null
}

/** Returns the project that contains a folder. For a folder in a worktree, that is the project of the main checkout. */
export function findProjectAround(documents: Documents, folder: string): Project | undefined {
  const place = inMainCheckout(folder)
  return listProjects(documents)
    .filter(({ path }) => isPathInside(place, path))
    .toSorted((a, b) => b.path.length - a.path.length)[0]
}
