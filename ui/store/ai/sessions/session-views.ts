import { isSessionBusy } from '@shared/ai/session-status.ts'
import type { AiAttachment, AttachmentPayload } from '@shared/ai/prompt-records.ts'
import type { AiSession, AiSessionView } from '@shared/ai/session-records.ts'
import { type AiViewPatch, applyPatchToView, shouldReplaceSessionView } from '@shared/ai/view-patches.ts'
import { toErrorMessage } from '@shared/errors.ts'
import {
  backendStatusOf,
  carryOptimisticTurn,
  presentedSession,
} from '@/model/ai/transcript/optimistic-turn.ts'
import {
  type HeldSessionView,
  isAiSessionView,
  isSessionViewReply,
  type OptimisticSubmittedTurn,
  type PageAiSession,
} from '@/model/ai/page-session.ts'
import { countSaid } from '@/model/ai/prompt/count-said.ts'
import { joinDrafts } from '@/model/ai/prompt/prompt-document.ts'
import { isFullAccessModeValue } from '@shared/ai-modes.ts'
import { aiThreadSessionKey, threadIdOfSessionKey } from '@/model/ai/threads/session-keys.ts'
import { newAttachmentId } from '@shared/ai/ids.ts'
import { invokeBackend, isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { createStaleResultGuard } from '../../app/stale-results.ts'
import type { AiContext } from '../ai-context.ts'
import { takeUnsavedDraft } from '../ai-storage.ts'
import { holdSession } from './held-sessions.ts'
import { registerRuntimeKey } from './runtime-keys.ts'
import { aiSessionViewInterest } from './view-interest.ts'
import { createAiSessionEvictionWatch, createAiSessionStalenessWatch } from './view-watches.ts'

export interface SessionViews {
  /** Stores a thread's view, unless the page has a newer one. Returns whether `view` was a view at all. */
  applyView: (view: unknown) => boolean
  /** Stores the backend's reply to a prompt. If the prompt was queued, it is no longer shown as sent. */
  applyPromptReply: (key: string, reply: unknown, sent?: OptimisticSubmittedTurn | null) => void
  hydrateAiSessionView: (key: string) => Promise<void>
  refreshAiSessionView: (key: string) => Promise<void>
  /** Loads a thread again. If it was lost when its backend ended, recovers it. */
  refreshAiSessionThread: (threadId: string) => Promise<void>
  loadAiSessionViews: () => Promise<void>
  handleAiSessionViewChanged: (payload: { threadId: string; view: AiSessionView }) => void
  handleAiSessionViewPatch: (patch: AiViewPatch) => void
  watchAiSessionStaleness: (key: string) => () => void
}

function takeSameFile<F extends AttachmentPayload>(files: F[], wanted: AttachmentPayload): F | undefined {
  const place = files.findIndex(
    ({ name, size, mimeType }) =>
      name === wanted.name && size === wanted.size && mimeType === wanted.mimeType,
  )
  return place < 0 ? undefined : files.splice(place, 1)[0]
}
/** Returns the composer's attachments. Files that are already shown keep their ids and previews. */
function composerFiles(
  held: PageAiSession | undefined,
  view: AiSessionView,
  isSaving: boolean,
): AiAttachment[] {
  // The backend may have moved the files, so they are recognised by name, size and type.
  const files = [...(view.composer?.attachments ?? [])]
  const shown = [...(held?.pendingAttachments ?? [])]
  if (held?.composer === view.composer) return view.pendingAttachments
  if (isSaving) return shown.map(file => ({ ...file, ...takeSameFile(files, file) }))
  if (!files.length) return view.pendingAttachments
  return files.map(file => {
    const known = takeSameFile(shown, file)
    return { ...file, id: known?.id ?? newAttachmentId(), previewUrl: known?.previewUrl ?? null }
  })
}

/** Whether a prompt was sent or queued since the older view, for example on another device. */
const hasNewPrompt = (older: AiSession, newer: AiSession): boolean =>
  newer.turns.length + newer.queuedPrompts.length > older.turns.length + older.queuedPrompts.length

/** Returns a new view of a thread, completed by what only the page knows, such as unsaved text. */
function carryPageFields(
  held: PageAiSession | undefined,
  view: AiSessionView,
  isSaving: boolean,
): HeldSessionView {
  const next: HeldSessionView = { ...view, pendingAttachments: composerFiles(held, view, isSaving) }
  if (held) {
    // The page's text is newer: it is being saved right now.
    if (isSaving && held.composer) next.composer = held.composer
    const isRecoveredPlan =
      view.status === 'awaiting-input' &&
      !!view.error &&
      (view.pendingPlan?.recovered === true ||
        view.pendingPermissions.some(({ recovered, planApproval }) => recovered && planApproval))
    // Before the first view from the backend, the page only guesses the permission mode.
    const isSameRuntime = isAiSessionView(held) && held.backendSessionId === view.backendSessionId
    if (
      isSameRuntime &&
      view.permissionMode === null &&
      isFullAccessModeValue(held.permissionMode) &&
      !isRecoveredPlan
    )
      next.permissionMode = held.permissionMode
    if (view.status === 'submitted' || view.status === 'streaming')
      next.turnStartedAtMs ??= held.turnStartedAtMs
    if (!view.promptHistory.length) next.promptHistory = held.promptHistory
    // The backend doesn't know of a prompt that couldn't be sent. Without its error, it would seem to be a draft.
    const isUnsent = isAiSessionView(held) && !!held.error && held.errorRecovery === 'resend'
    if (isUnsent && !view.error && !hasNewPrompt(held, view)) {
      next.error = held.error
      next.errorRecovery = 'resend'
      if (view.status === 'ready' && held.status === 'error') next.status = 'error'
    }
  }
  if (view.archived) next.unreadBadge = null
  return next
}

export function createSessionViews(context: AiContext): SessionViews {
  const { state, ai, answers, inflight, unsavedDrafts } = context

  function applyView(view: unknown): boolean {
    if (!isSessionViewReply(view)) return false
    if (view.purpose === 'ephemeral') return true
    const key = aiThreadSessionKey(view.threadId)
    const held = state.aiSessions[key]
    const replaces = shouldReplaceSessionView(isAiSessionView(held) ? held : null, view)
    const winner = replaces ? view : held!
    const summary = state.aiThreadSummaries[view.threadId]
    if (summary?.runtimeSessionKey === undefined && winner.purpose === 'default')
      registerRuntimeKey(state, view.threadId, winner.backendSessionId, 'view')
    const isSaving = inflight.has(`composer:${view.threadId}`)
    if (!replaces) {
      // The view may be unchanged after a reconnection, but text that was written meanwhile must still be saved.
      if (unsavedDrafts.has(view.threadId) && !isSaving) ai.updateAiSessionComposer(key, {})
      return true
    }
    const next = carryOptimisticTurn(held, carryPageFields(held, view, isSaving))
    // The target is compared, too, because a removed worktree may have been created again at the same path.
    const isMoved = isAiSessionView(held) && (held.cwd !== view.cwd || held.target !== view.target)
    ai.stopSettingsWatch(key)
    const isLost = isAiSessionView(held) && held.revision < 0
    const isFirst = !isAiSessionView(held)
    // Text that was written before the page was reloaded, and that wasn't saved.
    const unsaved = isFirst && isRemoteControlClient() ? takeUnsavedDraft(view.threadId) : null
    // The text may have been sent just before the reload. If the thread contains it as a prompt, the draft is dropped.
    const kept = unsaved && countSaid(view, unsaved.text.trim()) > unsaved.said ? null : unsaved
    if (kept) unsavedDrafts.set(view.threadId, kept.over)
    const draft = kept && held?.composer ? joinDrafts(kept, held.composer, true) : (kept ?? held?.composer)
    const files = (kept ? next : held)?.pendingAttachments ?? []
    const unsent = answers.takeUnsent(held, next)
    holdSession(state, key, answers.carry(key, held, next))
    // Unsaved text may exist only in the page, because it was written without a backend or before the thread was loaded.
    const before = unsavedDrafts.get(view.threadId)
    if (draft && (isSaving ? isLost : before !== undefined)) {
      const { composer } = view
      // Another device may have changed the composer meanwhile. Its text and this page's are then joined.
      const isOurs =
        !composer?.text.trim() || [...(before ?? []), draft.text].includes(composer.text) || isSaving
      const { text, document } = isOurs ? draft : joinDrafts(composer, draft)
      ai.updateAiSessionComposer(key, { text, document, attachments: files })
    } else if (isFirst && draft && (draft.text || files.length)) {
      const kept = next.pendingAttachments
      const added = files.filter(({ id }) => !kept.some(file => file.id === id))
      ai.updateAiSessionComposer(key, {
        ...joinDrafts(next.composer, draft, true),
        attachments: [...kept, ...added],
      })
    }
    // The question was closed while its answer was being typed. The typed text moves into the composer.
    const { composer } = state.aiSessions[key] ?? {}
    if (unsent && composer)
      ai.updateAiSessionComposer(key, joinDrafts(composer, { text: unsent, document: null }))
    if (isMoved) void ai.followMovedThread(key, view)
    return true
  }

  async function fetchView(threadId: string): Promise<AiSessionView | null> {
    const isCurrent = createStaleResultGuard(state)
    const view = await invokeBackend('get_ai_session_view', { threadId })
    return isCurrent() ? view : null
  }
  function load(threadId: string): Promise<void> {
    const key = `hydrate:${threadId}`
    const run = fetchView(threadId)
      .then(view => void applyView(view))
      .finally(() => {
        if (inflight.get(key) === run) inflight.delete(key)
      })
    inflight.set(key, run)
    return run
  }
  async function refreshThread(threadId: string): Promise<void> {
    const running = inflight.get(`hydrate:${threadId}`)
    await (running ?? load(threadId)).catch((error: unknown) => {
      if (!running) console.error('[ai-session] hydrating the transcript failed:', error)
    })
  }
  /**
   * Reloads a thread after a patch that didn't fit its view. A request that is already running may return the same old view, so
   * another request follows it.
   */
  async function refetchAfterGap(threadId: string): Promise<void> {
    await inflight.get(`hydrate:${threadId}`)?.catch(() => {})
    await load(threadId)
  }
  async function refreshAiSessionView(key: string): Promise<void> {
    const threadId = state.aiSessions[key]?.threadId ?? threadIdOfSessionKey(key)
    if (threadId) await refreshThread(threadId)
  }
  async function refreshAiSessionThread(threadId: string): Promise<void> {
    const key = aiThreadSessionKey(threadId)
    const held = state.aiSessions[key]
    // A thread that was created without a connection doesn't exist in the backend yet.
    const isLost = isAiSessionView(held) ? held.revision < 0 : held?.errorRecovery === 'ensure'
    if (!held || !isLost || (held.purpose !== 'default' && held.purpose !== 'orvo'))
      return refreshThread(threadId)
    if (!held.recovering) await ai.retryAiSessionRecovery(key)
  }

  const staleness = createAiSessionStalenessWatch({
    isBusy: key => !!state.aiSessions[key] && isSessionBusy(state.aiSessions[key]),
    refetch: refreshAiSessionView,
  })
  createAiSessionEvictionWatch({
    sessions: state.aiSessions,
    interest: aiSessionViewInterest,
    evict(key) {
      ai.stopSettingsWatch(key)
      delete state.aiSessions[key]
    },
  })

  /** Threads that are being reloaded because a patch didn't fit. Further patches wouldn't fit either. */
  const refetching = new Set<string>()
  function recoverGap(threadId: string): void {
    refetching.add(threadId)
    aiSessionViewInterest.resync()
    refetchAfterGap(threadId)
      .catch((error: unknown) => {
        console.warn('[ai-session] recovering a lost view patch failed:', error)
        state.error = `Could not refresh the AI thread: ${toErrorMessage(error)}`
      })
      .finally(() => refetching.delete(threadId))
  }

  return {
    applyView,
    applyPromptReply(key, reply, sent = null) {
      if (typeof reply !== 'object' || reply === null) return
      const { delivery, queuedPromptId: _, ...view } = reply as Record<string, unknown>
      const session = state.aiSessions[key]
      const shown = session?.optimisticSubmittedTurn
      if (session && shown && delivery && shown.userTurnId === sent?.userTurnId) {
        session.status = backendStatusOf(session)
        session.optimisticSubmittedTurn = null
      }
      applyView(view)
    },
    async hydrateAiSessionView(key) {
      if (!state.aiSessions[key]) await refreshAiSessionView(key)
    },
    refreshAiSessionView,
    refreshAiSessionThread,
    async loadAiSessionViews() {
      await Promise.all(aiSessionViewInterest.threadIds().map(refreshAiSessionThread))
    },
    handleAiSessionViewChanged({ threadId, view }) {
      if (view?.threadId !== threadId) return
      staleness.touchAiSessionView(aiThreadSessionKey(threadId))
      applyView(view)
    },
    handleAiSessionViewPatch(patch) {
      const { threadId } = patch
      if (refetching.has(threadId)) return
      const key = aiThreadSessionKey(threadId)
      const held = state.aiSessions[key]
      const next = applyPatchToView(isAiSessionView(held) ? presentedSession(held) : null, patch)
      if (next === 'stale') return
      staleness.touchAiSessionView(key)
      if (next === 'needs-full') return recoverGap(threadId)
      // The prompt that this page couldn't send may have been sent from another device. "Retry" would repeat it.
      if (held && hasNewPrompt(held, next)) ai.clearResendError(next)
      applyView(next)
      const tellsFolder = patch.ops.some(op => op.kind === 'setFields' && 'cwd' in op.fields)
      if (tellsFolder) ai.findRemadeWorktree(key, next)
    },
    watchAiSessionStaleness: staleness.watchAiSessionStaleness,
  }
}
