import { randomUUID } from 'node:crypto'
import { dirname } from 'node:path'
import { isPathInside } from '@shared/paths.ts'
import { isWriteRefusal } from '../../storage/explain-failure.ts'
import type { Documents } from '../../storage/documents.ts'
import { followFile } from '../branch-of-folder.ts'
import { readNote, writeNote } from '../notes.ts'
import { findCheckout, findWorktreeLoss } from '../trust.ts'

/** Kind of records with the worktree in which a thread or task works, by the thread's or task's id. */
export const HOME = 'home-worktree'

interface Home {
  path: string
  identity: string
}
/** A thread or task, and the folder in which it works. */
export interface Worker {
  id: string
  folder: string
}

/** Finds the worktree that contains a folder. Null in a repository's main checkout. */
function findWorktreeOf(folder: string): { path: string; gitDir: string; identity: string } | null {
  const { gitDir, link } = findCheckout(folder) ?? {}
  if (!gitDir || !link || gitDir === link || followFile(gitDir, 'gitdir') !== link) return null
  return { path: dirname(link), gitDir, identity: readNote(gitDir, 'identity') }
}

/**
 * Remembers the worktree in which a thread or task works. With `inPlaceOfFormer`, the worktree replaces the one before: everybody who
 * worked in that goes on here.
 */
export function settleIn(documents: Documents, { id, folder }: Worker, inPlaceOfFormer = false): void {
  const worktree = findWorktreeOf(folder)
  if (!worktree) return
  const { path, gitDir } = worktree
  const former = inPlaceOfFormer && documents.get<Home>(HOME, id)?.identity
  const identity = former || worktree.identity || randomUUID()
  try {
    if (identity !== worktree.identity) writeNote(gitDir, 'identity', identity)
    documents.put(HOME, id, { path, identity } satisfies Home)
  } catch (error) {
    // On a full disk, work can still begin. The worktree is remembered the next time.
    if (!isWriteRefusal(error)) throw error
  }
}
export const forgetHome = (documents: Documents, id: string): void => documents.delete(HOME, id)

/**
 * Explains why a thread or task can't go on in its worktree: it is gone, or another worktree has its path by now. Null if it can.
 */
export function findHomeLoss(documents: Documents, { id, folder }: Worker): string | null {
  const loss = findWorktreeLoss(folder)
  if (loss) return loss
  const home = documents.get<Home>(HOME, id)
  if (!home || !isPathInside(folder, home.path)) {
    settleIn(documents, { id, folder })
    return null
  }
  return findWorktreeOf(folder)?.identity === home.identity
    ? null
    : `The worktree ${home.path} is gone, and something else is at its place.`
}
