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

/** Changes that call a remote. They take the checkout's lock only for their local part. */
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
/** Changes of refs only, which git itself locks. So they needn't wait for a commit whose hook takes minutes. */
export const refChanges = { createBranch, createTag, deleteBranch, deleteTag, renameBranch }
/** Changes of a checkout, which run one after the other. */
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
