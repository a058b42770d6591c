import type { AiAttachment, AttachmentPayload } from '@shared/ai/prompt-records.ts'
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

/** How many earlier texts are remembered for an unsaved draft. */
const MAX_UNSAVED = 20

export interface ComposerChange {
  text?: string
  attachments?: AiAttachment[]
  document?: unknown
}

/** Changes to a thread that don't need its agent: unsent text, read marks, reverted files and dismissed suggestions. */
export interface SessionMarks {
  updateAiSessionComposer: (key: string, change: ComposerChange) => void
  clearAiSessionBadge: (key: string) => void
  revertTurnFiles: (key: string, turnId: string) => Promise<void>
  dismissAiNextStep: (key: string, nextStepId: string) => Promise<void>
  getPreferredAiPaneAgent: () => Exclude<AiPaneAgent, string>
}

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
  /** Turns whose changes are being reverted, so that a double click reverts them only once. */
  const reverting = new Set<string>()
  function markSeen(threadId: string): void {
    invokeBackend('mark_ai_session_seen', { threadId }).catch((error: unknown) =>
      console.warn('[ai-session] mark seen failed:', error),
    )
  }
  /** Merges text that another device saved in the composer while this page was saving its own. */
  function joinWithOther(key: string, before: string, stands: ComposerDraft, run: Promise<unknown>): void {
    const session = state.aiSessions[key]
    const draft = session?.composer
    // A newer change is being saved. Its reply will include the other device's text.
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
      // The text is saved once the thread is loaded.
      if (!isAiSessionView(session)) return
      // Once an unsent prompt is deleted, its "Retry" would send the thread's last prompt again.
      const isEmptied = !!before.trim() && !text.trim() && !attachments.length
      if (isEmptied && session.errorRecovery === 'resend') ai.clearAiSessionError(key)
      const { threadId } = session
      const saving = `composer:${threadId}`
      // Keeps the first texts and the latest one. A backend that was out of reach has one of the first, and a slow one has the
      // latest.
      const early = (unsavedDrafts.get(threadId) ?? []).slice(0, MAX_UNSAVED - 1)
      const over = [...new Set([...early, before])]
      unsavedDrafts.set(threadId, over)
      // An empty composer doesn't replace the draft stored in the browser: the text was probably sent, but the prompt may not
      // arrive.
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
      if (reverting.has(turnId)) return
      reverting.add(turnId)
      try {
        const { undoTurn } = await import('./undo-turn.ts')
        await undoTurn({ state, key, turnId, showUndoToast })
      } catch (error) {
        console.error('[ai-session] revert_turn_files failed:', error)
        throw error
      } finally {
        reverting.delete(turnId)
      }
    },
    async dismissAiNextStep(key, nextStepId) {
      const session = state.aiSessions[key]
      if (isAiSessionView(session))
        await invokeBackend('dismiss_ai_next_step', { threadId: session.threadId, nextStepId })
    },
    getPreferredAiPaneAgent: () => preferredAgent(state.settings),
  }
}
