/*
 * Gathers the functions that work on pull requests with git into one table, where each task's key
 * is the name by which it is run. Most go in unchanged. The rest are wrapped here, either to be
 * stoppable under the request's place or to run alone for one checkout, so the functions
 * themselves know nothing of stopping or locking.
 */
import { runAlone } from '../../git/alone.ts'
import { whileStoppable } from '../../git/remote-stops.ts'
import { readCliLogin, readCliHosts } from '../accounts/command-line-clients.ts'
import { findLines } from './find-lines.ts'
import { readPullChunks, readPullFilePatch } from './pull-chunks.ts'
import { hasBase } from './pull-base.ts'
import { readHeadFacts, previewPull, pushHead, readPullPatch } from './new-pull.ts'
import {
  addPullWorktree,
  type CheckOutPull,
  checkOutPull,
  forcePushPull,
  readPullCheckouts,
  type SyncPullCheckout,
  syncPullCheckout,
} from './pull-checkouts.ts'
import {
  fetchPull,
  fetchPullRef,
  readForgeRemotes,
  readPullCommits,
  readPullDiff,
  readShownLines,
} from './pull-heads.ts'

/**
 * The request must carry a `place`, as that is the name under which its work can be stopped.
 */
const stoppable =
  <R extends { place: string }, T>(fetch: (request: R) => Promise<T>) =>
  (request: R): Promise<T> =>
    whileStoppable(request.place, () => fetch(request))

/**
 * Tasks of the git process for pull requests. `main.ts` adds them to those of git. Tasks that change files lock the checkout, all
 * others don't.
 */
export const pullTasks = {
  addPullWorktree,
  checkOutPull: (request: CheckOutPull) => runAlone(request.cwd, () => checkOutPull(request)),
  fetchPull: stoppable(fetchPull),
  fetchPullRef: stoppable(fetchPullRef),
  findLines,
  forcePushPull: stoppable(forcePushPull),
  hasBase,
  previewPull,
  pushHead,
  readCliHosts,
  readCliLogin,
  readForgeRemotes,
  readHeadFacts,
  readPullCheckouts,
  readPullChunks,
  readPullCommits,
  readPullDiff,
  readPullFilePatch,
  readPullPatch,
  readShownLines,
  // This request names its checkout in `path`, so that is the lock's key instead of `cwd`.
  syncPullCheckout: (request: SyncPullCheckout) => runAlone(request.path, () => syncPullCheckout(request)),
}
