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
  revertCommit,
  skipOperation,
} from '../run-operation.ts'
import { resetBranch, undoReset } from '../reset.ts'
import { applyStash, createStash, dropStash, popStash } from '../stashes.ts'
import { createTag, deleteRemoteTag, deleteTag, pushTag } from '../tags.ts'

/**
 * Tasks that call a remote. They lock the checkout only for their local part, so that a slow network keeps nothing else waiting.
 */
export const remoteChanges = {
  deleteRemoteBranch,
  deleteRemoteTag,
  fetchRepository,
  publishBranch,
  pullRepository,
  pullRepositoryRebase,
  pushRepository,
  pushTag,
  syncRepository,
}
/**
 * Tasks that change only refs (branches and tags). Git itself locks refs, so these tasks needn't wait for a commit whose hook
 * takes minutes.
 */
export const refChanges = { createBranch, createTag, deleteBranch, deleteTag, renameBranch }
/** Tasks that change files or the index of a checkout. They run one after the other. */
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
  undoReset,
  unstageAll,
  unstagePath,
}
