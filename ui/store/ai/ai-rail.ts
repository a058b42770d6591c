import { attempt } from '../app/attempt.ts'
import type { AgentDefinition } from '@shared/agents/agent-definition.ts'
import { type Ref, ref, type ShallowRef, shallowRef, watch } from 'vue'
import type { AppAiContextSummary } from '@/model/assistant/app-ai-contexts.ts'
import type { AppState } from '@/model/app/app-state.ts'
import type { AiRailState } from '@/model/ai/rail-state.ts'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import { resolveAiThreadEntry } from '@/model/ai/threads/thread-entries.ts'
import { isAssistantThreadPurpose } from '@/model/ai/threads/thread-purposes.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import type { SessionLifecycle } from './sessions/session-lifecycle.ts'
import type { SessionViews } from './sessions/session-views.ts'
import type { SidebarViewsSlice } from '../explorer/sidebar-views-slice.ts'
import type { ThreadOpener } from './open-thread.ts'
import type { SendPrompts } from './prompts/send-prompts.ts'
import type { ThreadGoals } from './thread-goals.ts'
import type { UnsentPrompts } from './prompts/unsent-prompts.ts'
import { createRailThreadCreation, type RailThreadCreation } from './rail-thread-creation.ts'

export interface RailPrefill {
  text?: string
  agent?: Pick<AgentDefinition, 'id' | 'handle'>
  context?: AppAiContextSummary
}

/** The assistant's column beside the panes. It shows a list of threads, one thread, or a new one. */
export interface AiRail extends RailThreadCreation {
  /** Shows a thread of the assistant in its column, and any other thread in a pane. */
  openRailThread: (threadId: string) => void
  showRailList: () => void
  startRailThread: (prefill?: RailPrefill) => void
  /** Text to put into the assistant's composer. Null once the composer has taken it over. */
  railComposerPrefill: ShallowRef<RailPrefill | null>
  /** Resolves with null if the thread is unknown. */
  openRailThreadInPane: (threadId: string) => Promise<PaneAddress | null>
  /** Whether the assistant's composer, or the search field above its list, must still get the focus. */
  railComposerFocusPending: Ref<boolean>
}

export function createAiRail(
  state: AppState,
  store: Pick<SessionLifecycle, 'ensureAiSession'> &
    Pick<SessionViews, 'handleAiSessionViewChanged'> &
    Pick<SidebarViewsSlice, 'isRailViewShown' | 'setSidebarView'> &
    Pick<ThreadOpener, 'openAiThreadFromHistory'> &
    Pick<SendPrompts, 'sendAiPrompt'> &
    Pick<ThreadGoals, 'startAiThreadGoal'> &
    Pick<UnsentPrompts, 'updateAiSessionComposer'>,
): AiRail {
  const railComposerFocusPending = ref(false)
  const show = (next: AiRailState) => {
    state.aiRail = next
    railComposerFocusPending.value = true
    store.setSidebarView('ai')
  }
  /** Whether the thread belongs in a pane, because it isn't one of the assistant. Undefined if the thread isn't loaded. */
  function isForeign(threadId: string): boolean | undefined {
    const known = state.aiThreadSummaries[threadId] ?? state.aiSessions[aiThreadSessionKey(threadId)]
    return known && !isAssistantThreadPurpose(known.purpose)
  }
  async function openRailThreadInPane(threadId: string): Promise<PaneAddress | null> {
    const entry = resolveAiThreadEntry(state, threadId)
    return entry && store.openAiThreadFromHistory(entry)
  }
  const openPane = (threadId: string) => void attempt(state, openRailThreadInPane(threadId))

  /**
   * The requested thread and what the assistant's column showed before, until it is known whether the thread can be shown there.
   */
  let asked: { threadId: string; before: AiRailState } | null = null
  function openRailThread(threadId: string): void {
    const foreign = isForeign(threadId)
    asked = foreign === undefined ? { threadId, before: state.aiRail } : null
    if (foreign) openPane(threadId)
    else show({ view: 'thread', threadId })
  }
  const shownId = () => (state.aiRail.view === 'thread' ? state.aiRail.threadId : null)
  watch(
    () => {
      const id = shownId()
      return id && isForeign(id) ? id : null
    },
    threadId => {
      if (!threadId) return
      const request = asked?.threadId === threadId ? asked : null
      asked = null
      const before = request?.before
      const isSound = before && !(before.view === 'thread' && before.threadId && isForeign(before.threadId))
      state.aiRail = isSound ? before : { view: 'new', threadId: null }
      if (request) openPane(threadId)
    },
    { immediate: true },
  )

  watch(
    () => {
      const id = shownId()
      if (!id || !store.isRailViewShown('ai') || state.aiSessions[aiThreadSessionKey(id)]) return null
      return resolveAiThreadEntry(state, id)
    },
    entry => {
      if (!entry) return
      const { cwd, id, label, mode, projectRootPath, provider } = entry
      store.ensureAiSession(aiThreadSessionKey(id), provider, cwd, label, id, { projectRootPath, mode })
    },
  )

  const railComposerPrefill = shallowRef<RailPrefill | null>(null)
  // Drops the prefilled text when another project becomes active, as it was about the previous one.
  watch(
    () => state.projectSpaces.active,
    () => (railComposerPrefill.value = null),
    { flush: 'sync' },
  )
  return {
    ...createRailThreadCreation(state, store, openRailThread),
    openRailThread,
    openRailThreadInPane,
    showRailList: () => show({ ...state.aiRail, view: 'list' }),
    startRailThread(prefill) {
      railComposerPrefill.value = prefill ?? null
      show({ ...state.aiRail, view: 'new' })
    },
    railComposerPrefill,
    railComposerFocusPending,
  }
}
