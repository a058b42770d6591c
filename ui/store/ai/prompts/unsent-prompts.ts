import type { AiAttachment } from '@shared/ai/prompt-records.ts'
import type { ComposerDraft } from '@shared/ai/session-records.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { isAiSessionView } from '@/model/ai/page-session.ts'
import { countSaid } from '@/model/ai/prompt/count-said.ts'
import { mergeDrafts } from '@/model/ai/prompt/merge-drafts.ts'
import { joinDrafts } from '@/model/ai/prompt/prompt-document.ts'
import { invokeBackend, isRemoteControlClient } from '@/platform/backend-bridge.ts'
import type { AiContext } from '../ai-context.ts'
import { storeUnsavedDraft } from '../ai-storage.ts'
import { attachmentPayload } from './attachment-files.ts'

/** How many earlier texts are remembered for an unsaved draft. */
const MAX_UNSAVED = 20

export interface ComposerChange {
  text?: string
  attachments?: AiAttachment[]
  document?: unknown
}

/** Saves the text in a thread's composer, so that other devices show it, too, and it is still there after a restart. */
export interface UnsentPrompts {
  updateAiSessionComposer: (key: string, change: ComposerChange) => void
}

export function createUnsentPrompts({ state, ai, inflight, unsavedDrafts }: AiContext): UnsentPrompts {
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
      // The texts that this one may replace in the backend: one of the first if the backend was out of reach, the latest if it is
      // slow.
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
  }
}

/** Puts a prompt that wasn't sent back into the composer of its thread. Text that was written since then comes after it. */
export function returnUnsent(
  store: { state: Pick<AppState, 'aiSessions'> } & Pick<UnsentPrompts, 'updateAiSessionComposer'>,
  key: string,
  { attachments, ...unsent }: Pick<ComposerDraft, 'document' | 'text'> & { attachments: AiAttachment[] },
): void {
  const session = store.state.aiSessions[key]
  store.updateAiSessionComposer(key, {
    ...(session?.composer ? joinDrafts(unsent, session.composer) : unsent),
    attachments: [...attachments, ...(session?.pendingAttachments ?? [])],
  })
}
