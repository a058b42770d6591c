import { readCliLogin, readCliHosts } from '../accounts/command-line-clients.ts'
import { readHeadFacts, previewPull, pushHead, readPullPatch } from './new-pull.ts'
import {
  addPullWorktree,
  checkOutPull,
  forcePushPull,
  readPullCheckouts,
  syncPullCheckout,
} from './pull-checkouts.ts'
import { fetchPull, readForgeRemotes, readPullCommits, readPullDiff, readShownLines } from './pull-heads.ts'

/** What the git process does for pull requests, read beside everything else. */
export const pullReads = {
  fetchPull,
  previewPull,
  readCliHosts,
  readCliLogin,
  readForgeRemotes,
  readHeadFacts,
  readPullCheckouts,
  readPullCommits,
  readPullDiff,
  readPullPatch,
  readShownLines,
}
/** One after the other in a repository. */
export const pullChanges = { addPullWorktree, checkOutPull, forcePushPull, pushHead, syncPullCheckout }
