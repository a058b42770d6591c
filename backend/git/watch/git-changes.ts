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
  createBranch,
  createStash,
  createTag,
  deleteBranch,
  deleteTag,
  discardAll,
  discardPath,
  dropStash,
  initRepository,
  mergeBranch,
  popStash,
  readConflictFile,
  rebaseBranch,
  renameBranch,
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
