import { defaultAgentIn } from '@shared/agent-ids.ts'
import { createAiSession } from '@shared/ai/create-session.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { createThreadId } from '@shared/ids.ts'
import { readonly, ref, type Ref, watch } from 'vue'
import { buildAiSessionSpec } from '@/model/ai/models/session-spec.ts'
import { isAiSessionView } from '@/model/ai/page-session.ts'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { usualModel } from '@/store/ai/ai-storage.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useShownThread } from './useShownThread.ts'

export interface SideChatSubject {
  /** Identifies the subject, such as a pull request. Each subject has its own chat. */
  key: string
  label: string
  /** Working directory of the chat's agent. */
  cwd: string
  projectRootPath: string
  /** Whether a chat that has messages already moves to the new folder when `cwd` changes. */
  movesChat?: boolean
  /** Prefix of the thread's id, which gives its agent the tools for the subject. */
  threadPrefix?: string
  find: () => Promise<string | null>
  /** Stores the thread as the subject's chat. If another view has stored one first, returns that instead. */
  link: (threadId: string) => Promise<string | null>
}

/** Id with which the chat next to a pane requests the focus. */
export const sideChatPaneId = (paneId: string): string => `${paneId}:chat`

const START_MS = 15_000
/** Waits for `start`, but rejects after a timeout. If `start` succeeds later, `takeBack` removes its result. */
async function inTime(start: Promise<unknown>, takeBack: () => Promise<unknown>): Promise<void> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => {
      start.then(takeBack).catch(() => {})
      reject(new Error('The AI thread did not start in time.'))
    }, START_MS)
  })
  await Promise.race([start, late]).finally(() => clearTimeout(timer))
}

/** Finds or creates the thread for chatting about what a view shows. All panes that show the same thing share the thread. */
export function useAiSideChat(source: { subject: () => SideChatSubject | null; open: () => boolean }): {
  threadId: Readonly<Ref<string | null>>
  error: Readonly<Ref<string | null>>
  retry: () => void
} {
  const store = useVelmora()
  const threadId = ref<string | null>(null)
  const error = ref<string | null>(null)

  /** Creates the thread. The agent itself is only started by the first prompt. */
  async function create({ cwd, label, link, projectRootPath, threadPrefix = '' }: SideChatSubject) {
    const { settings } = store.state
    const preferred = store.getPreferredAiPaneAgent()
    const project = store.getProjectForCwd(projectRootPath ?? cwd)
    const provider = preferred.followsDefaultProvider
      ? defaultAgentIn(settings, project?.id)
      : preferred.provider
    const created = threadPrefix + createThreadId()
    const session = createAiSession(provider, cwd, label, created, {
      model: usualModel(settings, provider),
      projectRootPath,
    })
    const drop = () => store.deleteAiSessionHistoryEntry(created)
    const spec = buildAiSessionSpec(session, settings)
    await inTime(invokeBackend('ensure_ai_session_view', { spec }), drop)
    try {
      const linked = await link(created)
      if (linked !== created) await drop()
      return linked
    } catch (failure) {
      await drop().catch(() => {})
      throw failure
    }
  }
  async function start(subject: SideChatSubject, isWanted: () => boolean): Promise<void> {
    error.value = null
    try {
      const known = await subject.find()
      if (!isWanted()) return
      const found = known ?? (await create(subject))
      if (!isWanted() || !found) return
      threadId.value = found
    } catch (failure) {
      if (isWanted()) error.value = toErrorMessage(failure)
    }
  }

  const attempts = ref(0)
  let shownKey: string | undefined
  watch(
    [source.open, () => source.subject()?.key, attempts],
    ([isOpen, key], _, onCleanup) => {
      let isWanted = true
      onCleanup(() => (isWanted = false))
      if (key !== shownKey) threadId.value = error.value = null
      shownKey = key
      const subject = source.subject()
      if (isOpen && subject && !threadId.value) void start(subject, () => isWanted)
    },
    { immediate: true },
  )
  useShownThread(
    () => threadId.value,
    () => source.subject(),
  )
  function findSession() {
    const session = threadId.value ? store.state.aiSessions[aiThreadSessionKey(threadId.value)] : null
    return isAiSessionView(session) ? session : null
  }
  // A pull request may get a worktree of its own after its chat was opened. Move the chat there as soon as its agent is idle.
  watch(
    [() => findSession()?.status, () => source.subject()?.cwd],
    () => {
      const [chat, subject] = [findSession(), source.subject()]
      if (!chat || !subject || chat.cwd === subject.cwd) return
      if (chat.turns.length && (!subject.movesChat || chat.status !== 'ready')) return
      const { cwd, projectRootPath } = subject
      const place = { cwd, projectRootPath, target: 'local' } as const
      invokeBackend('move_ai_session_thread', { threadId: chat.threadId, ...place }).catch(failure => {
        error.value = toErrorMessage(failure)
      })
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
