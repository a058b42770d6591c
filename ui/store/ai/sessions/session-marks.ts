import type { AiAttachment, AttachmentPayload } from '@shared/ai/prompt-records.ts'
import { pluralizeCount } from '@shared/count-text.ts'
import type { ComposerDraft } from '@shared/ai/session-records.ts'
import { isAiSessionView } from '@/model/ai/page-session.ts'
import { countSaid } from '@/model/ai/prompt/count-said.ts'
import { mergeDrafts } from '@/model/ai/prompt/merge-drafts.ts'
import { threadIdOfSessionKey } from '@/model/ai/threads/session-keys.ts'
import { invokeBackend, isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import type { AiPaneAgent } from '@shared/workspace/pane-binding-factories.ts'
import { createUndoToastManager } from '../../app/undo-toasts.ts'
import type { AiContext } from '../ai-context.ts'
import { preferredAgent, storeUnsavedDraft } from '../ai-storage.ts'

/** The message that offers the changes again; it says nothing true once they are back. */
export const undoneChangesToast = (turnId: string): string => `changes-undone:${turnId}`

/** What is written after so many unconfirmed steps finds no connection, and so never stands there. */
const MAX_UNSAVED = 20

export interface ComposerChange {
  text?: string
  attachments?: AiAttachment[]
  document?: unknown
}

/** What a person leaves on a thread without sending anything: drafts, marks, reactions, undone edits. */
export interface SessionMarks {
  updateAiSessionComposer: (key: string, change: ComposerChange) => void
  /** The person has seen what was new. */
  clearAiSessionBadge: (key: string) => void
  /** Puts the files back that a turn changed; rejects with the reason when one can't be. */
  revertTurnFiles: (key: string, turnId: string) => Promise<void>
  dismissAiNextStep: (key: string, nextStepId: string) => Promise<void>
  /** The agent for a new pane. */
  getPreferredAiPaneAgent: () => Exclude<AiPaneAgent, string>
}

/** Without what lives only in the page. */
export const attachmentPayload = ({
  kind,
  name,
  mimeType,
  size,
  path,
  dataBase64,
}: AttachmentPayload): AttachmentPayload => ({
  kind,
  name,
  mimeType,
  size,
  path: path ?? null,
  dataBase64: dataBase64 ?? null,
})

export function createSessionMarks({ state, ai, inflight, unsavedDrafts }: AiContext): SessionMarks {
  const showUndoToast = createUndoToastManager(state, useToastQueue)
  /** Turns whose changes are being undone: once is enough. */
  const reverting = new Set<string>()
  function markSeen(threadId: string): void {
    invokeBackend('mark_ai_session_seen', { threadId }).catch((error: unknown) =>
      console.warn('[ai-session] mark seen failed:', error),
    )
  }
  /** Somebody has written there elsewhere while the words from here were on their way. */
  function joinWithOther(key: string, before: string, stands: ComposerDraft, run: Promise<unknown>): void {
    const session = state.aiSessions[key]
    const draft = session?.composer
    // What was written since then is told the same.
    if (!draft || inflight.get(`composer:${session.threadId}`) !== run) return
    session.composer = stands
    unsavedDrafts.delete(session.threadId)
    ai.updateAiSessionComposer(key, mergeDrafts(before, draft, stands))
  }
  return {
    updateAiSessionComposer(key, change) {
      const session = state.aiSessions[key]
      if (!session) return
      if (change.attachments) session.pendingAttachments = change.attachments
      const attachments = session.pendingAttachments.map(attachmentPayload)
      const before = session.composer?.text ?? ''
      const text = change.text ?? before
      const kept = change.text === undefined ? session.composer?.document : null
      const document = 'document' in change ? change.document : (kept ?? null)
      session.composer = { text, attachments, document }
      // A thread that is still on its way takes it over when it comes.
      if (!isAiSessionView(session)) return
      const { threadId } = session
      const saving = `composer:${threadId}`
      const over = [...new Set([...(unsavedDrafts.get(threadId) ?? []), before])].slice(0, MAX_UNSAVED)
      unsavedDrafts.set(threadId, over)
      // Of a prompt that was sent nobody knows yet whether it arrives.
      if (isRemoteControlClient() && text.trim())
        storeUnsavedDraft(threadId, { text, document, over, said: countSaid(session, text.trim()) })
      const run: Promise<unknown> = invokeBackend('update_ai_session_composer', {
        threadId,
        text,
        attachments,
        document,
        over,
      })
        .then(
          stands => {
            if (stands) return joinWithOther(key, over[0]!, stands, run)
            if (inflight.get(saving) === run) {
              unsavedDrafts.delete(threadId)
              return storeUnsavedDraft(threadId, null)
            }
            const since = unsavedDrafts.get(threadId) ?? []
            unsavedDrafts.set(threadId, [text, ...since.slice(since.indexOf(text) + 1)])
          },
          (error: unknown) => console.warn('[ai-session] update composer failed:', error),
        )
        .finally(() => inflight.get(saving) === run && inflight.delete(saving))
      inflight.set(saving, run)
    },
    clearAiSessionBadge(key) {
      const session = state.aiSessions[key]
      if (!session) {
        const summary = state.aiThreadSummaries[threadIdOfSessionKey(key) ?? key]
        if (summary) markSeen(summary.threadId)
        return
      }
      session.unreadBadge = null
      if (isAiSessionView(session)) markSeen(session.threadId)
      else ai.flushSnapshot(session)
    },
    async revertTurnFiles(key, turnId) {
      const session = state.aiSessions[key]
      const changes = session?.turns.find(({ id }) => id === turnId)?.fileChanges
      if (!session || !changes || changes.reverted || reverting.has(turnId)) return
      const files = changes.fileList.map(({ path, oldText }) => ({ path, oldText }))
      const { cwd, threadId } = session
      reverting.add(turnId)
      try {
        await invokeBackend('revert_turn_files', { cwd, files, threadId, turnId })
      } catch (error) {
        console.error('[ai-session] revert_turn_files failed:', error)
        throw error
      } finally {
        reverting.delete(turnId)
      }
      const now = state.aiSessions[key]
      if (now)
        now.turns = now.turns.map(turn =>
          turn.id === turnId && turn.fileChanges
            ? { ...turn, fileChanges: { ...turn.fileChanges, reverted: true } }
            : turn,
        )
      showUndoToast({
        id: undoneChangesToast(turnId),
        title: 'Changes undone',
        description: `${pluralizeCount(files.length, 'file')} as before the agent's edit.`,
        undo: () => invokeBackend('redo_turn_files', { threadId, turnId }),
      })
    },
    async dismissAiNextStep(key, nextStepId) {
      const session = state.aiSessions[key]
      if (isAiSessionView(session))
        await invokeBackend('dismiss_ai_next_step', { threadId: session.threadId, nextStepId })
    },
    getPreferredAiPaneAgent: () => preferredAgent(state.settings),
  }
}
