/*
 * Derives from the session and the docked request what the composer shows and allows: the
 * placeholder, whether typing is possible, what a text would answer and whether the mode can
 * change. It holds no state of its own; everything is computed from the getters in the options and
 * the app state, so it follows them. The placeholder builds on most of the other values, and the
 * order of its checks decides which hint wins.
 */
import { agentDisplayName } from '@shared/agent-ids.ts'
import { isSessionBusy } from '@shared/ai/session-status.ts'
import { pendingQuestionKey } from '@shared/ai/questions.ts'
import { computed, type ComputedRef } from 'vue'
import { useKeyHint } from '@/commands/shortcuts/shortcut-labels.ts'
import { isOmpAgentId } from '@/model/agents/agents.ts'
import { isAssistantThreadPurpose } from '@/model/ai/threads/thread-purposes.ts'
import { isAiSessionView, type PageAiSession } from '@/model/ai/page-session.ts'
import { attentionRequestIds, listAttentionItems } from '@/model/ai/requests/attention-items.ts'
import { state } from '@/store/app/state.ts'
import { useLayoutMode } from '@/store/app/layout-mode.ts'
import type { ComposerDock } from './usePromptSubmission.ts'

/**
 * Hints by the kind of the docked request. A kind that isn't listed falls through to the later
 * hints in promptPlaceholder.
 */
const DOCK_PLACEHOLDERS: Record<string, string> = {
  agentCall: 'Deny the call and tell the agent what to do instead…',
  permission: 'Tell the agent what to do instead…',
  plan: 'Ask for changes to the plan…',
  question: 'Answer in your own words…',
}

export interface ComposerSessionState {
  isStreaming: ComputedRef<boolean>
  isInputDisabled: ComputedRef<boolean>
  attachmentsUnsupported: ComputedRef<boolean>
  promptPlaceholder: ComputedRef<string>
  /** The agent's pending requests. A text in the prompt answers all of them. */
  asked: ComputedRef<{ id: string; requests: number; questions: number }>
  /** The reason why the mode can't be changed, or null if it can. */
  modeLock: ComputedRef<string | null>
}

export function useComposerSessionState(options: {
  session: () => PageAiSession | undefined
  dock: () => ComposerDock | null
  /** Whether the prompt waits behind the agent's request instead of answering it. */
  isFollowUp: () => boolean
  hasNextStep: () => boolean
  offersTasks: () => boolean
}): ComposerSessionState {
  const { isMobile } = useLayoutMode()
  const { dock, hasNextStep, session } = options
  const keyHint = useKeyHint()
  const isStreaming = computed(() => !!session() && isSessionBusy(session()!))
  const isOmp = computed(() => isOmpAgentId(session()?.provider))

  // Whether the docked request came from a subagent. The dock has just an id, so the request is
  // looked up among the permissions first and then among the questions, whose ids are made by
  // pendingQuestionKey.
  function asksForSubagent(): boolean {
    const id = dock()?.requestId
    const { pendingPermissions = [], pendingQuestions = [] } = session() ?? {}
    const asked =
      pendingPermissions.find(({ requestId }) => requestId === id) ??
      pendingQuestions.find(question => pendingQuestionKey(question) === id)
    return !!asked?.subagentSessionId
  }
  // Agent calls are only read from a fully loaded view. Before that they count as none.
  const asked = computed(() => {
    const current = session()
    const { pendingPermissions = [], pendingPlan = null, pendingQuestions = [] } = current ?? {}
    const items = listAttentionItems({
      permissions: pendingPermissions,
      plan: pendingPlan,
      questions: pendingQuestions,
      agentCalls: isAiSessionView(current) ? current.pendingAgentCalls : [],
    })
    // The id changes whenever the set of requests does: requests r1 and r2 give 'r1 r2', and 'r2'
    // once the first is settled. An item without request ids contributes its kind instead. The
    // count of questions goes by single questions, not requests: two requests with one and two
    // questions give 3, or 2 if one of them has customAnswerFor.
    return {
      id: items.map(item => attentionRequestIds(item).join(' ') || item.kind).join(' '),
      requests: items.length,
      questions: pendingQuestions.flatMap(one => one.questions).filter(one => !one.customAnswerFor).length,
    }
  })
  const agentName = computed(() =>
    isAssistantThreadPurpose(session()?.purpose)
      ? 'Orvo'
      : agentDisplayName(session()?.provider ?? '', [...state.availableAgents, ...state.registryAgents]),
  )
  // The first match wins, from the most specific to the most general: the docked request, a
  // session that waits for input, a running turn, and finally the idle hints.
  const promptPlaceholder = computed(() => {
    const current = session()
    const shown = dock()
    // Must come first, as a follow-up doesn't answer the request and each of the hints below would
    // say that it does.
    if (shown && options.isFollowUp()) return 'Queue a follow-up…'
    if (shown && asksForSubagent()) return 'Deny and tell the main agent what to do instead…'
    // With a single question, the general hint for questions is used.
    if (shown?.kind === 'question' && asked.value.questions > 1)
      return `Answer all ${asked.value.questions} questions in your own words…`
    // Check the request before `isStreaming`: while a call of another agent waits for permission, the turn continues.
    if (shown && DOCK_PLACEHOLDERS[shown.kind]) return DOCK_PLACEHOLDERS[shown.kind]!
    // Reached only if no docked request has supplied a hint.
    if (current?.status === 'awaiting-input') return 'Answer the question above...'
    if (isStreaming.value)
      return isMobile.value
        ? 'Tap send to steer — hold to queue...'
        : `Queue a follow-up${keyHint('sendAiPrompt')} — or Steer${keyHint('steerAiGeneration')} to redirect...`
    const name = agentName.value
    if (hasNextStep()) return `Or tell ${name} something else…`
    if (isMobile.value) return `Ask ${name}…`
    return `Ask ${name}… @ files · ${options.offersTasks() ? '# tasks · ' : ''}/ commands`
  })
  return {
    isStreaming,
    isInputDisabled: computed(() => {
      // While the session waits for input, a text is only accepted if a request is docked that it
      // can refer to. Without a session the status is undefined and the prompt stays enabled.
      const status = session()?.status
      if (status === 'awaiting-input') return dock() === null
      // Signing in disables the prompt. Stopping the agent doesn't: a prompt written meanwhile is sent afterwards.
      return status === 'authenticating'
    }),
    attachmentsUnsupported: isOmp,
    promptPlaceholder,
    asked,
    modeLock: computed(() => {
      if (isOmp.value) return 'Oh My Pi RPC does not expose ACP session mode switching.'
      // A thread of this kind that is already in plan mode isn't locked, so that it can still
      // leave that mode.
      const isFixed = isAssistantThreadPurpose(session()?.purpose) && session()?.mode !== 'plan'
      return isFixed ? 'Orvo cannot submit a plan for approval, so plan mode is off.' : null
    }),
  }
}
