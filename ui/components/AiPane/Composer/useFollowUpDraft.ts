import { pendingQuestionKey } from '@shared/ai/questions.ts'
import type { QueuedPrompt } from '@shared/ai/session-records.ts'
import { refAutoReset } from '@vueuse/core'
import { computed, type ComputedRef, ref, watch } from 'vue'
import { isAiSessionView, type PageAiSession } from '@/model/ai/page-session.ts'

/**
 * What a prompt is to the request that stands above it: its answer; or something else, that waits behind it. Behind a message
 * that waits, the next one does so, too, but a number is an answer by then.
 */
export type DraftMeaning = 'answer' | 'next' | 'other'

export interface FollowUpDraft {
  /** Of what stands in the prompt, from its first letter on; of what would be written now, while it is empty. */
  meaning: ComputedRef<DraftMeaning>
  /** To be asked for what is being sent. */
  take: () => DraftMeaning
  /** It was to wait for a request that has just been answered, and doesn't go ahead of what waits already. */
  isBehind: () => boolean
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

/** What the person has said and the agent hasn't heard yet: nothing that is said later overtakes it. */
const isHeardLater = ({ author, dispatchError, source }: QueuedPrompt): boolean =>
  !author && !source && !dispatchError

/** Nobody has read a request by then. */
const UNREAD_MS = 700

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
  /** Something was sent that isn't in the thread yet. */
  const isOnItsWay = ref(false)
  watch(
    () => [session()?.queuedPrompts.length, session()?.turns.length, !shown() && !options.isAtWork()].join(),
    () => (isOnItsWay.value = false),
  )
  /** It was allowed already, and asks once more as its file had changed: a hand that went on has its answer behind it. */
  const isAskedAgain = () => !!session()?.pendingPermissions.some(({ changedFile }) => changedFile)
  const whenRead = (): DraftMeaning =>
    isOnItsWay.value || isAskedAgain() || session()?.queuedPrompts.some(isHeardLater) ? 'next' : 'answer'
  const offered = () => (isUnread.value ? 'other' : whenRead())
  const begun = ref<DraftMeaning | null>(null)
  let isBegunAtRequest = false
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
      return keptSince - askedAtOf(session()!) > UNREAD_MS ? whenRead() : 'other'
    // Who sends the agent an error doesn't mean to refuse the step for which it waits.
    return session()?.pendingPermissions.length && hasContext() ? 'other' : offered()
  }
  function follow(has: boolean): void {
    // Who takes the words back to write others has read nothing new yet.
    if (!has && begun.value === 'other' && !isOnItsWay.value) isUnread.value = true
    begun.value = has ? meaningOfNew() : null
    isBegunAtRequest = has && !!shown()
  }
  watch(hasContent, follow, { immediate: true })
  watch(isAskedAgain, isAgain => isAgain && begun.value && (begun.value = 'next'))
  return {
    meaning,
    take() {
      const taken = meaning.value
      if (shown() ? taken !== 'answer' : options.isAtWork()) isOnItsWay.value = true
      return taken
    },
    isBehind: () => isBegunAtRequest && !shown() && meaning.value !== 'answer',
  }
}
