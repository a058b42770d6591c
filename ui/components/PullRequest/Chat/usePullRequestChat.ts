/*
 * Finds or creates the chat thread of a pull request once its pane is open, and exposes the
 * thread's id or the error. The watcher starts the lookup when the pane opens or on a retry, and
 * skips it if a thread is already known. A thread that is already linked is reused; otherwise
 * create makes one and links it. Each run carries a check that turns false when a newer run
 * replaces it, so a late result can't overwrite newer state.
 */
import { createAiSession } from '@shared/ai/create-session.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { createThreadId } from '@shared/ids.ts'
import { worktreePathOfEnvId } from '@shared/project-envs.ts'
import type { PullRequestBinding, PullRequestDiffBinding } from '@shared/workspace/pane-binding-types.ts'
import { readonly, ref, type Ref, watch } from 'vue'
import { normalizeModelId } from '@/model/ai/models/models.ts'
import { buildAiSessionSpec } from '@/model/ai/models/session-spec.ts'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { findPullRequestEnvId } from '@/store/pull-requests/pull-request-envs.ts'
import { useVelmora } from '@/store/useVelmora.ts'

type Binding = PullRequestBinding | PullRequestDiffBinding

/** The one thread in which a person talks about a pull request with an agent, whichever pane shows it. */
export function usePullRequestChat(source: { binding: () => Binding; open: () => boolean }): {
  threadId: Readonly<Ref<string | null>>
  error: Readonly<Ref<string | null>>
  retry: () => void
} {
  const { binding, open } = source
  const store = useVelmora()
  const { settings } = store.state
  const threadId = ref<string | null>(null)
  const error = ref<string | null>(null)

  /** No agent starts before the first question. */
  async function create(place: Pick<Binding, 'cwd' | 'number' | 'repoFullName'>, session: Session) {
    // The session is registered before it is linked, and removed again if the link isn't made to
    // it.
    const { threadId: created } = session
    await invokeBackend('ensure_ai_session_view', { spec: buildAiSessionSpec(session, store.state.settings) })
    try {
      const linked = await invokeBackend('link_ai_thread_to_pull_request_chat', {
        ...place,
        threadId: created,
      })
      if (linked.chatThreadId === created) return created
      // Another pane was first.
      await store.deleteAiSessionHistoryEntry(created)
      return linked.chatThreadId
    } catch (failure) {
      // A failed cleanup is swallowed, so that the caller sees the error of the linking itself.
      await store.deleteAiSessionHistoryEntry(created).catch(() => {})
      throw failure
    }
  }
  async function start(isWanted: () => boolean): Promise<void> {
    error.value = null
    const { cwd, number, projectId, repoFullName } = binding()
    const place = { cwd, number, repoFullName }
    try {
      const { chatThreadId } = await invokeBackend('get_pull_request_chat', place)
      if (!isWanted()) return
      const provider = settings.defaultAiProvider
      const folder = worktreePathOfEnvId(findPullRequestEnvId(projectId, number)) ?? cwd
      const label = `AI · PR #${number} chat`
      const found =
        chatThreadId ??
        (await create(
          place,
          createAiSession(provider, folder, label, createThreadId(), {
            model: normalizeModelId(settings.defaultAiModel),
            projectRootPath: cwd,
          }),
        ))
      // Creating takes time, so check again. A thread linked by a run that is no longer wanted
      // isn't lost: the next lookup can return it as chatThreadId.
      if (!isWanted() || !found) return
      store.ensureAiSession(aiThreadSessionKey(found), provider, folder, label, found, {
        projectRootPath: cwd,
      })
      threadId.value = found
    } catch (failure) {
      if (isWanted()) error.value = toErrorMessage(failure)
    }
  }

  // Counting up is what makes the watcher run again while open stays the same.
  const attempts = ref(0)
  watch(
    [open, attempts],
    ([isOpen], _, onCleanup) => {
      let isWanted = true
      // Vue calls this before the next run and when the watcher stops.
      onCleanup(() => (isWanted = false))
      if (isOpen && !threadId.value) void start(() => isWanted)
    },
    { immediate: true },
  )
  return {
    threadId: readonly(threadId),
    error: readonly(error),
    retry() {
      attempts.value++
    },
  }
}
type Session = ReturnType<typeof createAiSession>
