/*
 * Carries out what the user does to the prompts waiting in a session's queue. If the session is a
 * backend view, the change goes to the backend as an action, and the view that comes back is
 * applied. Otherwise the queue exists only in the page and is changed directly, which is why the
 * methods branch on `isAiSessionView`. Failed backend actions become results instead of
 * rejections, and some also set the app's error.
 */
import type { AiAttachment, PaneContext, PromptDisplaySegment } from '@shared/ai/prompt-records.ts'
import type { QueuedPrompt } from '@shared/ai/session-records.ts'
import { isSessionBusy } from '@shared/ai/session-status.ts'
import type { QueueAction } from '@shared/contract/ai.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { type DropPosition, moveListItem } from '@/model/app/lists.ts'
import { isAiSessionView, type PageAiSession } from '@/model/ai/page-session.ts'
import { queuedAttachments, queuedPromptDocument } from '@/model/ai/prompt/queued-document.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { createUndoToastManager } from '../../app/undo-toasts.ts'
import type { AiContext } from '../ai-context.ts'
import { attachmentPayload } from './attachment-files.ts'
import { returnUnsent } from './unsent-prompts.ts'
import { keepSentContexts } from './sent-prompts.ts'

export interface QueuedPromptChange {
  text: string
  attachments: AiAttachment[]
  contexts: PaneContext[]
  displaySegments?: PromptDisplaySegment[]
  instructionText?: string | null
}
export type QueueResult = { ok: true } | { ok: false; error: string }

export interface PromptQueueActions {
  removeQueuedPrompt: (key: string, promptId: string) => void
  editQueuedPrompt: (key: string, promptId: string, text: string) => Promise<QueueResult>
  moveQueuedPrompt: (key: string, promptId: string, targetId: string, placement: DropPosition) => void
  steerQueuedPrompt: (key: string, promptId: string) => Promise<void>
  resendQueuedPrompt: (key: string, promptId: string) => Promise<void>
  /** Stores an unfinished edit of a queued prompt, which isn't sent until the edit ends. Null ends the edit without a change. */
  correctQueuedPrompt: (key: string, promptId: string, correction: string | null) => void
  updateQueuedPrompt: (key: string, promptId: string, change: QueuedPromptChange) => Promise<QueueResult>
}

export function createPromptQueueActions({ state, ai }: AiContext): PromptQueueActions {
  const showUndoToast = createUndoToastManager(state, useToastQueue)
  // Holds the action kind with the prompt id, so removing a prompt doesn't block steering the same
  // one.
  const underWay = new Set<string>()

  // Doesn't reject: a failed request, or a failure while applying the returned view, becomes `ok:
  // false` with a message.
  async function mutate(threadId: string, action: QueueAction): Promise<QueueResult> {
    try {
      ai.applyView(await invokeBackend('mutate_ai_session_queue', { threadId, action }))
      return { ok: true }
    } catch (error) {
      console.warn(`[ai-session] ${action.kind} queued prompt failed:`, error)
      const message = toErrorMessage(error)
      // These two are left to their callers. An update hands the message back through its result,
      // and `offerBack` has its own fallback for a failed restore.
      if (action.kind !== 'update' && action.kind !== 'restore') state.error = message
      return { ok: false, error: message }
    }
  }
  /** Ignores repeated clicks while the request runs, because the backend would refuse the second request. */
  async function mutateOnce(
    threadId: string,
    action: QueueAction & { kind: 'remove' | 'resend' | 'steer' },
  ): Promise<boolean> {
    const name = `${action.kind} ${action.id}`
    // An ignored click returns false like a failure does, so `removeQueuedPrompt` doesn't offer a
    // second undo for it.
    if (underWay.has(name)) return false
    underWay.add(name)
    const { ok } = await mutate(threadId, action)
    // Reached after failures too, because `mutate` catches them. Otherwise the action would stay
    // blocked for this prompt.
    underWay.delete(name)
    return ok
  }
  // Offers to undo a removal. The backend needs only the id to restore the prompt, but the whole
  // prompt is kept here for the case that it can't.
  function offerBack(key: string, threadId: string, removed: QueuedPrompt): void {
    const { id, text } = removed
    showUndoToast({
      title: 'Message taken back',
      description: text.trim().split('\n')[0]!,
      async undo() {
        const result = await mutate(threadId, { kind: 'restore', id })
        if (result.ok) return
        // A restarted backend can't put the removed prompt back into its queue. The text returns to the composer instead, if the
        // thread still exists.
        if (!state.aiSessions[key]) return void (state.error = result.error)
        // Built from the copy taken before the removal, since the queue no longer holds the
        // prompt.
        const document = { version: 1 as const, content: queuedPromptDocument(removed) }
        returnUnsent({ state, ...ai }, key, { text, document, attachments: queuedAttachments(removed) })
      },
    })
  }
  // Changes a queue that exists only in the page. It builds a new array and leaves the other
  // prompts as they are, and an id that isn't found changes nothing.
  function change(session: PageAiSession, id: string, edit: (prompt: QueuedPrompt) => QueuedPrompt): void {
    session.queuedPrompts = session.queuedPrompts.map(prompt => (prompt.id === id ? edit(prompt) : prompt))
  }

  return {
    removeQueuedPrompt(key, id) {
      const session = state.aiSessions[key]
      // Looked up before the removal, because the undo toast needs the prompt's text and
      // attachments afterwards.
      const removed = session?.queuedPrompts.find(prompt => prompt.id === id)
      if (!session || !removed) return
      const { threadId } = session
      if (!isAiSessionView(session))
        session.queuedPrompts = session.queuedPrompts.filter(prompt => prompt !== removed)
      else
        void mutateOnce(threadId, { kind: 'remove', id }).then(ok => ok && offerBack(key, threadId, removed))
    },
    async editQueuedPrompt(key, id, text) {
      const session = state.aiSessions[key]
      if (isAiSessionView(session)) return mutate(session.threadId, { kind: 'edit', id, text })
      // The display segments and the model text belong to the former wording. Both are dropped, so
      // that the new text is what is shown and sent.
      if (session)
        change(session, id, ({ displaySegments: _, ...prompt }) => ({ ...prompt, text, modelText: null }))
      return { ok: true }
    },
    moveQueuedPrompt(key, id, targetId, placement) {
      const session = state.aiSessions[key]
      if (!session) return
      const before = session.queuedPrompts
      const queue = moveListItem(before, prompt => prompt.id, id, targetId, placement)
      // Getting the same array back is taken to mean that nothing moved, so no request is made.
      if (queue === before) return
      // Applied immediately. Otherwise a prompt that was dragged to another place would jump back until the backend answers.
      session.queuedPrompts = queue
      if (!isAiSessionView(session)) return
      // The backend is told which prompt follows the moved one. If a is moved behind b in [a, b,
      // c], the queue is [b, a, c] and `beforeId` is c's id. At the end of the queue it is null.
      const beforeId = queue[queue.findIndex(prompt => prompt.id === id) + 1]?.id ?? null
      const { threadId } = session
      void mutate(threadId, { kind: 'move', id, beforeId }).then(({ ok }) => {
        // The new order is already on screen, so after a refusal the thread is loaded again to
        // replace it.
        if (!ok) void ai.refreshAiSessionThread(threadId)
      })
    },
    async steerQueuedPrompt(key, id) {
      const session = state.aiSessions[key]
      if (isAiSessionView(session)) {
        await mutateOnce(session.threadId, { kind: 'steer', id })
        return
      }
      const prompt = session?.queuedPrompts.find(other => other.id === id)
      if (!session || !prompt) return
      const others = session.queuedPrompts.filter(other => other !== prompt)
      // The prompt moves to the front, so that it is the next in line whether the agent is stopped
      // or the queue is drained.
      session.queuedPrompts = [{ ...prompt, kind: 'steer' }, ...others]
      // A busy agent has to be stopped first. An idle one has no turn to end, so the queue is
      // drained at once.
      await (isSessionBusy(session) ? ai.stopAiSession(key) : ai.drainQueueOnce(session))
    },
    async resendQueuedPrompt(key, id) {
      const session = state.aiSessions[key]
      // Does nothing for a queue that exists only in the page.
      if (isAiSessionView(session)) await mutateOnce(session.threadId, { kind: 'resend', id })
    },
    correctQueuedPrompt(key, id, correction) {
      const session = state.aiSessions[key]
      // A prompt that has already left the queue has no edit to hold, so the backend isn't called.
      if (!isAiSessionView(session) || !session.queuedPrompts.some(prompt => prompt.id === id)) return
      const { threadId } = session
      // Not awaited, and a failure is only logged: the user isn't shown an error for an unfinished
      // edit.
      invokeBackend('correct_queued_ai_prompt', { threadId, id, correction }).catch((error: unknown) =>
        console.warn('[ai-session] correct queued prompt failed:', error),
      )
    },
    async updateQueuedPrompt(key, id, { attachments, instructionText = null, ...rest }) {
      const session = state.aiSessions[key]
      if (!session) return { ok: false, error: 'Unknown AI session' }
      const files = attachments.map(attachmentPayload)
      keepSentContexts(rest)
      if (isAiSessionView(session))
        return mutate(session.threadId, { kind: 'update', id, attachments: files, instructionText, ...rest })
      // The prompt may have left the queue while it was being edited. `change` would then silently
      // do nothing, so the caller is told here.
      if (!session.queuedPrompts.some(prompt => prompt.id === id))
        return { ok: false, error: 'This prompt was already sent to the agent' }
      // Without an instruction text, `modelText` becomes null, which also clears one left from
      // before the update.
      change(session, id, prompt => ({ ...prompt, ...rest, attachments: files, modelText: instructionText }))
      return { ok: true }
    },
  }
}
