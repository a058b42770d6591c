/*
 * Connects the page's commit message drafts to the generic shared texts by supplying callbacks
 * that read and write the local drafts and exchange them with the backend.
 */
import type { AppState } from '@/model/app/app-state.ts'
import { writeCommitMessageDraft } from '@/model/git/state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { createSharedTexts, type SharedTexts } from '../app/shared-texts.ts'
import { hasRemoteControlPermission } from '../mobile/remote-permissions.ts'

export const createSharedCommitMessages = (state: AppState): SharedTexts =>
  createSharedTexts(state, {
    all: () => state.git.commitMessageDrafts,
    // A key without a draft reads as empty text, so callers needn't tell the two apart.
    read: key => state.git.commitMessageDrafts[key] ?? '',
    write: (key, text) => writeCommitMessageDraft(state.git, key, text),
    mayShare: () => hasRemoteControlPermission(state.settings, 'allowGitMutations'),
    list: () => invokeBackend('list_git_commit_message_drafts'),
    update: change => invokeBackend('update_git_commit_message_draft', change),
  })
