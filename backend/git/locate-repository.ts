import { existsSync, statSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { toRealPath } from '@system/places.ts'
import { whenAnswering } from '../answering-folders.ts'
import { followFile } from './branch-of-folder.ts'
import { GitError } from './git-error.ts'
import { runGit } from './run-git.ts'
import { findCheckout } from './trust.ts'

export interface Repository {
  root: string
  /** Folder of the checkout's own state, such as its index. Each worktree has its own. */
  gitDir: string
  /** Folder that all worktrees of the repository share, with the branches. */
  commonDir: string
}

interface Located {
  /** Changes as soon as git could find another repository, or other settings. See `readState`. */
  state: string
  repository: Promise<Repository>
}
const located = new Map<string, Located>()
const MAX_LOCATED = 1000

/**
 * Returns a text that changes when a folder gets another repository, or that repository other settings. Null without a repository, or
 * where it can't be read.
 */
function readState(cwd: string): string | null {
  const checkout = existsSync(cwd) ? findCheckout(toRealPath(cwd)) : null
  if (!checkout) return null
  const { gitDir, link } = checkout
  try {
    const { ino, mtimeMs } = statSync(join(followFile(gitDir, 'commondir') ?? gitDir, 'config'))
    return JSON.stringify([link, gitDir, ino, mtimeMs])
  } catch {
    return null
  }
}

async function askGit(cwd: string): Promise<Repository> {
  // `--show-toplevel` is only there to make git fail in a bare repository. Its answer isn't used, because on Windows it has the address
  // of a network drive, and not the letter by which the person has opened the project. `--show-cdup` is the way up from `cwd`.
  const answer = await runGit(cwd, ['rev-parse', '--show-toplevel', '--show-cdup', '--absolute-git-dir'])
  const [, way = '', named] = answer.split(/\r?\n/)
  const root = toRealPath(resolve(toRealPath(cwd), way))
  const gitDir = named ? toRealPath(named) : root
  // Git can name this folder, too, but before version 2.31 only by its way from `cwd`.
  const shared = existsSync(join(gitDir, 'commondir')) ? followFile(gitDir, 'commondir') : null
  const commonDir = shared ? toRealPath(shared) : gitDir
  // Later commands start in `root`, where git would find no repository.
  if (!existsSync(join(root, '.git')))
    throw new GitError(
      `This repository keeps its files in another folder, ${root} (core.worktree). Orvo can't work with that, so use a terminal.`,
      'needsTerminal',
    )
  return { root, gitDir, commonDir }
}

/** Finds the checkout that contains a folder. Git is asked only once, because nearly every command begins with this question. */
export async function locateRepository(cwd: string): Promise<Repository> {
  await whenAnswering(cwd)
  const state = readState(cwd)
  const known = located.get(cwd)
  if (state !== null && known?.state === state) return await known.repository
  const repository = askGit(cwd)
  if (state === null) return await repository
  if (located.size >= MAX_LOCATED) located.clear()
  located.set(cwd, { state, repository })
  return await repository.catch((error: unknown) => {
    // A failure isn't kept: the person may trust the repository by the next time.
    located.delete(cwd)
    throw error
  })
}
