import type { GitConflictFile, GitConflictResolution } from '@shared/contract/git.ts'
import { markRaw } from 'vue'
import { makeConflictDraft } from '@/model/git/conflict-drafts.ts'
import { defaultConflictEditor, linkedWorktreeKey } from '@/model/git/state.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { askConfirmation } from '../app/confirmation.ts'
import { markGitWorktreeChanged } from './cwd-revisions.ts'
import type { GitStoreContext } from './git-store-context.ts'
import { forgetMergePreviews } from './linked-worktrees.ts'
import type { RepositoryReads } from './repository-reads.ts'

/**
 * How many unfinished conflict resolutions are kept. Those of aborted merges are never needed again, so the oldest are dropped.
 */
const MAX_DRAFTS = 10

export interface GitConflictSlot {
  openGitConflictEditor: (projectId: string, cwd: string, path: string) => Promise<void>
  closeGitConflictEditor: () => void
  /** Closes the conflict editor, but keeps its draft for the next time. */
  setGitConflictEditorAside: () => void
  /** Stores the person's unfinished text for a file with conflicts, and the text on which it is based. Null deletes it. */
  keepGitConflictDraft: (draft: { loaded: string; text: string } | null) => void
  /** Resolves with null if the file has no conflict. Failures are shown, or rejected with `silent`. */
  loadGitConflictFile: (
    cwd: string,
    path: string,
    options?: { silent?: boolean },
  ) => Promise<GitConflictFile | null>
  resolveGitConflictFile: (resolution: GitConflictResolution) => Promise<boolean>
}

export function createGitConflictSlot(
  { state, store, fail, forgetFailure }: GitStoreContext,
  reads: Pick<RepositoryReads, 'refreshGitStatusAfterMutation' | 'refreshGitLinkedWorktrees'>,
): GitConflictSlot {
  const { git } = state
  /**
   * Files with a draft, as they were when the draft was begun. If somebody else has changed such a file since, resolving it asks
   * first.
   */
  const aside = new Map<string, GitConflictFile>()
  const keyOf = ({ cwd, path }: { cwd: string | null; path: string | null }) => JSON.stringify([cwd, path])
  function setGitConflictEditorAside(): void {
    const { conflictEditor } = git
    if (conflictEditor.file) aside.set(keyOf(conflictEditor), conflictEditor.file)
    Object.assign(conflictEditor, defaultConflictEditor())
  }
  function takeUp(file: GitConflictFile | null): GitConflictFile | null {
    const key = keyOf(git.conflictEditor)
    const known = aside.get(key)
    aside.delete(key)
    const isSame = known?.oursText === file?.oursText && known?.theirsText === file?.theirsText
    const isWrittenIn = git.conflictDrafts.some(draft => keyOf(draft) === key)
    return file && known && isSame && isWrittenIn ? known : file
  }
  const keepGitConflictDraft: GitConflictSlot['keepGitConflictDraft'] = draft => {
    const { cwd, path } = git.conflictEditor
    if (!cwd || !path) return
    const others = git.conflictDrafts.filter(other => other.cwd !== cwd || other.path !== path)
    if (draft || others.length < git.conflictDrafts.length)
      git.conflictDrafts = draft
        ? [
            ...others.slice(1 - MAX_DRAFTS),
            markRaw(makeConflictDraft({ cwd, path }, draft.loaded, draft.text)),
          ]
        : others
  }
  function closeGitConflictEditor(): void {
    keepGitConflictDraft(null)
    Object.assign(git.conflictEditor, defaultConflictEditor())
  }

  async function loadGitConflictFile(
    cwd: string,
    path: string,
    { silent = false } = {},
  ): Promise<GitConflictFile | null> {
    if (!hasBackend()) return null
    return await invokeBackend('get_git_conflict_file', { cwd, path }).catch((error: unknown) => {
      if (silent) throw error
      fail(error, { what: `Could not open ${path}` })
      return null
    })
  }
  /**
   * If the file was changed while it was open, for example by an agent, asks whether to replace it. Resolves with null if the
   * person declines. Where a side is taken, that counts also if it was changed before, because its text isn't shown.
   */
  async function knowFile(
    resolution: GitConflictResolution,
    cwd: string,
    path: string,
  ): Promise<GitConflictResolution | null> {
    const known = git.conflictEditor.file?.worktreeText
    const now = await loadGitConflictFile(cwd, path, { silent: true })
    const before = now?.worktreeText
    const isEdited = resolution.kind === 'side' && now?.isEdited
    const description = isEdited
      ? 'It was edited since the conflict, and your choice would undo that. To keep the file as it is, cancel, and run “git add” for it in a terminal.'
      : 'Somebody else wrote to this file while you had it open, and yours would replace theirs. To see it, open the file again.'
    const isMeant =
      (!isEdited && (before === undefined || before === known)) ||
      (await askConfirmation({
        title: isEdited ? `Replace what is in ${path}?` : `${path} was changed since`,
        description,
        confirmLabel: 'Replace and stage',
        confirmColor: 'error',
      })) === true
    if (!isMeant) return null
    return resolution.kind === 'manual' ? { ...resolution, before } : resolution
  }
  return {
    async openGitConflictEditor(projectId, cwd, path) {
      const place = { projectId, cwd, path }
      Object.assign(git.conflictEditor, defaultConflictEditor(), place, { open: true, loading: true })
      const loaded = await loadGitConflictFile(cwd, path)
      const { conflictEditor } = git
      // While the file was being loaded, another one may have been opened.
      if (!conflictEditor.open || conflictEditor.cwd !== cwd || conflictEditor.path !== path) return
      const file = takeUp(loaded)
      Object.assign(conflictEditor, { file: file && markRaw(file), loading: false })
    },
    closeGitConflictEditor,
    setGitConflictEditorAside,
    keepGitConflictDraft,
    loadGitConflictFile,
    async resolveGitConflictFile(resolution) {
      const { conflictEditor } = git
      const { projectId, cwd, path, submitting } = conflictEditor
      if (!projectId || !cwd || !path || submitting) return false
      conflictEditor.submitting = true
      const what = `Could not resolve ${path}`
      try {
        const known = await knowFile(resolution, cwd, path)
        if (!known) return false
        const request = { cwd, path, resolution: known }
        const worktree = markRaw(await invokeBackend('resolve_git_conflict_file', request))
        forgetFailure(what)
        closeGitConflictEditor()
        markGitWorktreeChanged(cwd)
        if (store.getProjectById(projectId)?.path === cwd) {
          git.worktrees[projectId] = worktree
          // The next conflict may be opened before this refresh is done, so the summary is updated first.
          const known = git.repoSnapshots[projectId]
          if (known) git.repoSnapshots[projectId] = markRaw({ ...known, summary: worktree.summary })
          await reads.refreshGitStatusAfterMutation(projectId)
        } else {
          git.linkedWorktreeSnapshots[linkedWorktreeKey(projectId, cwd)] = worktree
          forgetMergePreviews(git, projectId, cwd)
          await reads.refreshGitLinkedWorktrees(projectId)
        }
        return true
      } catch (error) {
        fail(error, { what })
        return false
      } finally {
        conflictEditor.submitting = false
      }
    },
  }
}
