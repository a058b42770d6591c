import {
  checkoutCommit,
  checkoutReference,
  createBranch,
  deleteBranch,
  deleteRemoteBranch,
  publishBranch,
  renameBranch,
} from '../branches.ts'
import {
  amendCommit,
  amendCommitMessage,
  commitChanges,
  discardAll,
  discardPath,
  stageAll,
  stagePath,
  undoCommit,
  unstageAll,
  unstagePath,
} from '../changes.ts'
import { readConflictFile, resolveConflictFile } from '../conflicts.ts'
import {
  fetchRepository,
  pullRepository,
  pullRepositoryRebase,
  pushRepository,
  pushWorktree,
  syncRepository,
} from '../remotes.ts'
import { toggleHunk } from '../hunks.ts'
import { initRepository } from '../init-repository.ts'
import {
  abortOperation,
  cherryPickCommit,
  continueOperation,
  mergeBranch,
  rebaseBranch,
  resetBranch,
  revertCommit,
  skipOperation,
} from '../run-operation.ts'
import { applyStash, createStash, dropStash, popStash } from '../stashes.ts'
import { createTag, deleteRemoteTag, deleteTag, pushTag } from '../tags.ts'

/** These wait for a remote; what they change here they do under a lock of their own. */
export const remoteChanges = {
  deleteRemoteBranch,
  deleteRemoteTag,
  fetchRepository,
  publishBranch,
  pullRepository,
  pullRepositoryRebase,
  pushRepository,
  pushTag,
  pushWorktree,
  syncRepository,
}
/**
 * These change only names of commits, which git itself guards. A commit whose hook takes minutes needn't hold them up, nor
 * the dialogs that wait for them.
 */
export const refChanges = { createBranch, createTag, deleteBranch, deleteTag, renameBranch }
/** All else that changes a checkout. */
export const gitChanges = {
  abortOperation,
  amendCommit,
  amendCommitMessage,
  applyStash,
  checkoutCommit,
  checkoutReference,
  cherryPickCommit,
  commitChanges,
  continueOperation,
  createStash,
  discardAll,
  discardPath,
  dropStash,
  initRepository,
  mergeBranch,
  popStash,
  readConflictFile,
  rebaseBranch,
  resetBranch,
  resolveConflictFile,
  revertCommit,
  skipOperation,
  stageAll,
  stagePath,
  toggleHunk,
  undoCommit,
  unstageAll,
  unstagePath,
}
