import { runAlone } from '../../git/alone.ts'
import { readCliLogin, readCliHosts } from '../accounts/command-line-clients.ts'
import { readPullChunks, readPullFilePatch } from './pull-chunks.ts'
import { readHeadFacts, previewPull, pushHead, readPullPatch } from './new-pull.ts'
import {
  addPullWorktree,
  checkOutPull,
  findWorktreesBehind,
  forcePushPull,
  readPullCheckouts,
  type SyncPullCheckout,
  syncPullCheckout,
} from './pull-checkouts.ts'
import {
  fetchPull,
  fetchPullRef,
  readForgeRemotes,
  readLineMoves,
  readPullCommits,
  readPullDiff,
  readShownLines,
} from './pull-heads.ts'

/** What the git process does for pull requests. Only what changes files waits for others; the network makes nobody wait. */
export const pullTasks = {
  addPullWorktree,
  checkOutPull: (request: Parameters<typeof checkOutPull>[0]) =>
    runAlone(request.cwd, () => checkOutPull(request)),
  fetchPull,
  fetchPullRef,
  findWorktreesBehind,
  forcePushPull,
  previewPull,
  pushHead,
  readCliHosts,
  readCliLogin,
  readForgeRemotes,
  readHeadFacts,
  readLineMoves,
  readPullCheckouts,
  readPullChunks,
  readPullCommits,
  readPullDiff,
  readPullFilePatch,
  readPullPatch,
  readShownLines,
  syncPullCheckout: (request: SyncPullCheckout) => runAlone(request.path, () => syncPullCheckout(request)),
}
