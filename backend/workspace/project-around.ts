import { dirname, join, relative } from 'node:path'
import type { Project } from '@shared/contract/workspace.ts'
import { isPathInside } from '@shared/paths.ts'
import { readPlainFileSync } from '../read-plain-file.ts'
import type { Documents } from '../storage/documents.ts'
import { listProjects } from './app-data.ts'
import { findGitFolder } from './git-folder.ts'

const MAX_GIT_FILE = 4096

/** Translates a path in a worktree to the same path in the main checkout. */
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

/** The project that a worktree belongs to; null for other folders and for projects themselves. */
export function findWorktreeProject(documents: Documents, folder: string): Project | null {
  const isProject = listProjects(documents).some(({ path }) => path === folder)
  if (isProject || inMainCheckout(folder) === folder) return null
  return findProjectAround(documents, folder) ?? null
}

/** The project that contains a folder. For a worktree, that of the main checkout. */
export function findProjectAround(documents: Documents, folder: string): Project | undefined {
  const place = inMainCheckout(folder)
  return listProjects(documents)
    .filter(({ path }) => isPathInside(place, path))
    .toSorted((a, b) => b.path.length - a.path.length)[0]
}
