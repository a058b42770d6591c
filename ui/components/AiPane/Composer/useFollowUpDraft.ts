import { pendingQuestionKey } from '@shared/ai/questions.ts'
import { refAutoReset } from '@vueuse/core'
import { computed, type ComputedRef, ref, watch } from 'vue'
import { isAiSessionView, type PageAiSession } from '@/model/ai/page-session.ts'

/**
 * What a prompt is to the request that stands above it: its answer; or something else, that waits behind it. What follows in one
 * go on a message that waits does so, too, but a number is an answer by then.
 */
export type DraftMeaning = 'answer' | 'next' | 'other'

export interface FollowUpDraft {
  /** Of what stands in the prompt, from its first letter on; of what would be written now, while it is empty. */
  meaning: ComputedRef<DraftMeaning>
  /** To be asked for what is being sent. */
  take: () => DraftMeaning
}

const listAsked = (session: PageAiSession | undefined): string[] =>
  session
    ? [
        ...session.pendingPermissions.map(({ requestId }) => requestId),
        ...session.pendingQuestions.map(pendingQuestionKey),
        ...(session.pendingPlan ? ['plan'] : []),
        ...((isAiSessionView(session) && session.pendingAgentCalls) || []).map(({ requestId }) => requestId),
      ]
    : []

const askedAtOf = ({ pendingPermissions, pendingQuestions }: PageAiSession): number =>
  Math.max(...[...pendingPermissions, ...pendingQuestions].map(({ createdAtMs = Infinity }) => createdAtMs))

/** Nobody has read a request by then. */
const UNREAD_MS = 700
/** Who goes on within that time hasn't looked up from the prompt. */
const ONE_GO_MS = 2000

/** Whether what is written answers the agent. The prompt says so while it is empty, and keeps to it from the first letter on. */
export function useFollowUpDraft(options: {
  session: () => PageAiSession | undefined
  hasContent: () => boolean
  /** The request that stands above the prompt. */
  shown: () => string | undefined
  /** The thread is on screen. */
  isVisible: () => boolean
  /** Something was sent here from another pane. */
  hasContext: () => boolean
  /** What is sent now waits, at least for the agent's present step. */
  isAtWork: () => boolean
}): FollowUpDraft {
  const { hasContent, hasContext, session, shown } = options
  const isUnread = refAutoReset(false, UNREAD_MS)
  const isOneGo = refAutoReset(false, ONE_GO_MS)
  const begun = ref<DraftMeaning | null>(null)
  const offered = (): DraftMeaning => {
    if (isUnread.value) return 'other'
    return isOneGo.value ? 'next' : 'answer'
  }
  const meaning = computed(() => begun.value ?? offered())

  let visibleSinceMs = Date.now()
  watch(options.isVisible, isVisible => isVisible && (visibleSinceMs = Date.now()))
  /** Who comes to a thread that asks knows that; the request itself is on its way for a moment. */
  const cameWithThread = () =>
    Date.now() - visibleSinceMs < UNREAD_MS && !!session() && askedAtOf(session()!) < visibleSinceMs
  const asked = () => listAsked(session())
  function noteNew(isKnown = false): void {
    if (!isKnown) isUnread.value = true
    if (hasContent()) begun.value = 'other'
  }
  watch(asked, (now, before) => now.some(id => !before.includes(id)) && noteNew(cameWithThread()))
  // The one before it was answered, here or elsewhere, and this one waited behind it. Who steps to it by hand has read both.
  watch(shown, (now, before) => now && before && !asked().includes(before) && noteNew())

  /** When a draft was begun that comes with its thread, or from another device. */
  const keptSinceMs = () => {
    const { begunAtMs = Infinity } = session()?.composer ?? {}
    return Date.now() - begunAtMs > UNREAD_MS ? begunAtMs : null
  }
  function meaningOfNew(): DraftMeaning {
    const keptSince = keptSinceMs()
    if (keptSince !== null && asked().length)
      return keptSince - askedAtOf(session()!) > UNREAD_MS ? 'answer' : 'other'
    // Who sends the agent an error doesn't mean to refuse the step for which it waits.
    return session()?.pendingPermissions.length && hasContext() ? 'other' : offered()
  }
  function follow(has: boolean): void {
    // Who takes the words back to write others has read nothing new yet.
    if (!has && begun.value === 'other' && !isOneGo.value) isUnread.value = true
    begun.value = has ? meaningOfNew() : null
  }
  watch(hasContent, follow, { immediate: true })
  return {
    meaning,
    take() {
      const taken = meaning.value
      if (shown() ? taken !== 'answer' : options.isAtWork()) isOneGo.value = true
      return taken
    },
  }
}
