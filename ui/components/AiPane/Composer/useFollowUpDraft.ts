import type { QueuedPrompt } from '@shared/ai/session-records.ts'
import { useWindowFocus } from '@vueuse/core'
import { computed, type ComputedRef, ref, watch } from 'vue'
import type { PageAiSession } from '@/model/ai/page-session.ts'

/**
 * What a prompt is to the request that stands above it: its answer; or something else, that waits behind it. Behind a message
 * that waits, the next one does so, too, but a number is an answer by then.
 */
export type DraftMeaning = 'answer' | 'next' | 'other'

export interface FollowUpDraft {
  /** Of what stands in the prompt, from its first letter on; while it is empty, of what would be written there now. */
  meaning: ComputedRef<DraftMeaning>
  /** Only because the request has just come into view: a moment later it is another one. */
  isPassing: () => boolean
  /** To be asked for what is being sent; the number of an answer says nothing that waits. */
  take: (isNumber?: boolean) => DraftMeaning
  /** The request that is answered by what stands in the prompt. */
  answers: () => string | undefined
  /** A draft is coming back, or from elsewhere, with what it answers. */
  expectKept: (answers: string | undefined) => void
  /** It was to wait for a request that has just been answered, and doesn't go ahead of what waits already. */
  isBehind: () => boolean
}

/** What the person has said and the agent hasn't heard yet: nothing that is said later overtakes it. */
const isHeardLater = ({ author, dispatchError, source }: QueuedPrompt): boolean =>
  !author && !source && !dispatchError

/**
 * Only who has had a request before their eyes for so long answers it by what they begin to write. In doubt words wait: that costs
 * nothing, as the request still stands there, while an answer that wasn't meant as one costs the step that was asked for.
 */
const READ_MS = 1500
const LOOK_AGAIN_MS = 100
/** For how long somebody has had each request before their eyes, wherever that was. */
const seenMs = new Map<string, number>()

/** Whether what is written answers the agent: settled by its first letter, and said beside the prompt from then on. */
export function useFollowUpDraft(options: {
  session: () => PageAiSession | undefined
  hasContent: () => boolean
  /** The request that stands above the prompt. */
  shown: () => string | undefined
  /** It has its answer, and only stands there until that has come. */
  isAnswered: () => boolean
  /** The thread is on screen. */
  isVisible: () => boolean
  /** All the same nobody reads there: a dialog lies over it, or they write elsewhere. */
  isOverlooked: () => boolean
  /** Something was sent here from another pane. */
  hasContext: () => boolean
  /** It was typed at a question that has kept the keyboard, as its answer doesn't fit. */
  isAstray?: () => boolean
  /** What is sent now waits, at least for the agent's present step. */
  isAtWork: () => boolean
}): FollowUpDraft {
  const { hasContent, hasContext, isVisible, session, shown } = options
  /** Something was sent that isn't in the thread yet. */
  const isOnItsWay = ref(false)
  watch(
    () => [session()?.queuedPrompts.length, session()?.turns.length, !shown() && !options.isAtWork()].join(),
    () => (isOnItsWay.value = false),
  )
  /** It was allowed already, and asks once more as something had changed: a hand that went on has its answer behind it. */
  const isAskedAgain = () => !!session()?.pendingPermissions.some(({ news }) => news)
  /** Who takes a message back that waits behind a request writes it anew. */
  const takenBackAt = ref<string>()
  watch(
    () => [session()?.queuedPrompts.filter(isHeardLater).length ?? 0, session()?.turns.length ?? 0] as const,
    ([waiting, turns], before) => {
      if (waiting < before[0] && turns === before[1]) takenBackAt.value = shown()
    },
  )
  const isBehindOther = () =>
    isOnItsWay.value ||
    isAskedAgain() ||
    (!!takenBackAt.value && takenBackAt.value === shown()) ||
    session()?.queuedPrompts.some(isHeardLater)
  const whenRead = (): DraftMeaning => (isBehindOther() ? 'next' : 'answer')
  const begun = ref<DraftMeaning | null>(null)
  let isBegunAtRequest = false
  let answers: string | undefined
  /** What was written before or elsewhere keeps the meaning that it had there. */
  let kept: { answers: string | undefined } | null = null
  const ofShown = (): DraftMeaning => (answers === shown() ? whenRead() : 'other')
  /** The request has been seen for long enough. */
  const isRead = ref(false)
  /** The request that somebody hadn't read when they began: a number answers it once they have. */
  const unread = ref<string>()
  const meaning = computed(() => {
    const isReadSince = isRead.value && !!unread.value && unread.value === shown()
    if (options.isAnswered() || (begun.value === 'other' && isReadSince)) return 'next'
    return begun.value ?? (shown() && !isRead.value ? 'next' : whenRead())
  })

  const hasWindowFocus = useWindowFocus()
  /** Who takes words back to write others, which were to wait, has read nothing new yet. */
  const emptied = ref(0)
  watch(
    () =>
      [
        shown() && `${session()?.threadId} ${shown()}`,
        isVisible() && hasWindowFocus.value,
        emptied.value,
      ] as const,
    ([request, isSeen, count], last, onCleanup) => {
      let seen = last && count !== last[2] ? 0 : (seenMs.get(request ?? '') ?? 0)
      isRead.value = seen >= READ_MS
      if (!request || !isSeen || isRead.value) return
      const timer = setInterval(() => {
        if (options.isOverlooked()) return
        seenMs.set(request, (seen += LOOK_AGAIN_MS))
        isRead.value = seen >= READ_MS
        if (isRead.value) clearInterval(timer)
      }, LOOK_AGAIN_MS)
      onCleanup(() => clearInterval(timer))
    },
    { immediate: true },
  )
  watch(shown, now => {
    // It was written for what stood there before.
    if (now && begun.value) begun.value = ofShown()
  })

  function meaningOfNew(): DraftMeaning {
    if (options.isAnswered()) return 'next'
    // Who sends the agent an error doesn't mean to refuse the step for which it waits.
    const isBeside = !!session()?.pendingPermissions.length && hasContext()
    const isUnaware = options.isAstray?.() || (shown() && !isRead.value)
    return isBeside || isUnaware ? 'other' : whenRead()
  }
  function follow(has: boolean): void {
    if (!has && begun.value === 'other' && !isOnItsWay.value) emptied.value++
    const request = shown()
    answers = has ? kept?.answers : undefined
    begun.value = has ? (kept && request ? ofShown() : meaningOfNew()) : null
    if (!kept && begun.value === 'answer') answers = request
    unread.value = has && !kept && !isRead.value && !options.isAstray?.() ? request : undefined
    kept = null
    isBegunAtRequest = has && !!request
  }
  watch(hasContent, follow, { immediate: true })
  watch(isAskedAgain, isAgain => isAgain && begun.value && (begun.value = 'next'))
  return {
    meaning,
    isPassing: () => !begun.value && !!shown() && !isRead.value && !options.isAnswered() && !isBehindOther(),
    answers: () => answers,
    expectKept(answered) {
      if (!hasContent()) return void (kept = { answers: answered })
      answers = answered
      if (shown()) begun.value = ofShown()
    },
    take(isNumber = false) {
      const taken = meaning.value
      if (!isNumber && (shown() ? taken !== 'answer' : options.isAtWork())) isOnItsWay.value = true
      return taken
    },
    isBehind: () => isBegunAtRequest && !shown() && meaning.value !== 'answer',
  }
}
