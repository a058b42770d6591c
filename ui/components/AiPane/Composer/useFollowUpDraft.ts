import type { QueuedPrompt } from '@shared/ai/session-records.ts'
import { useWindowFocus } from '@vueuse/core'
import { computed, type ComputedRef, reactive, ref, watch } from 'vue'
import type { PageAiSession } from '@/model/ai/page-session.ts'
import { READ_MS } from '../Dock/dock-keys.ts'

/**
 * What a prompt is to the request that stands above it: its answer; or something else, that waits behind it. Of what comes next
 * a number alone is an answer all the same.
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
  /** Something that the person has said waits already: what is written now may have been meant to follow it. */
  followsOthers: () => boolean
  /** It was to wait for a request that has just been answered, and doesn't go ahead of what waits already. */
  isBehind: () => boolean
}

/** What the person has said and the agent hasn't heard yet. */
const isHeardLater = ({ author, dispatchError, source }: QueuedPrompt): boolean =>
  !author && !source && !dispatchError

const LOOK_AGAIN_MS = 100
/** For how long each request has stood in sight, wherever that was. */
const seenMs = reactive(new Map<string, number>())

/**
 * Whether what is written answers the agent. It does if the request stood in sight before the first letter, wherever somebody was
 * until then, and doesn't if that came while they wrote, or just before. In doubt words wait: that costs nothing, as the request
 * still stands there, while an answer that wasn't meant as one costs the step that was asked for.
 */
export function useFollowUpDraft(options: {
  session: () => PageAiSession | undefined
  hasContent: () => boolean
  /** What the agent asks above the prompt: all of it, as all is answered there. */
  shown: () => string | undefined
  /** It has its answer, and only stands there until that has come. */
  isAnswered: () => boolean
  /** The thread is on screen. */
  isVisible: () => boolean
  /** A dialog lies over it. */
  isCovered: () => boolean
  /** Something was sent here from another pane. */
  hasContext: () => boolean
  /** It was typed at a question that has kept the keyboard, as its answer doesn't fit. */
  isAstray?: () => boolean
  /** What is sent now waits, at least for the agent's present step. */
  isAtWork: () => boolean
}): FollowUpDraft {
  const { hasContent, hasContext, isVisible, session } = options
  /** What was allowed already and asks once more, as something had changed, is another request. */
  const shown = () => {
    const id = options.shown()
    const again = session()?.pendingPermissions.filter(({ news }) => news).length
    return id && again ? `${id} again ${again}` : id
  }
  /** Something was sent that isn't in the thread yet. */
  const isOnItsWay = ref(false)
  watch(
    () => [session()?.queuedPrompts.length, session()?.turns.length, !shown() && !options.isAtWork()].join(),
    () => (isOnItsWay.value = false),
  )
  const begun = ref<DraftMeaning | null>(null)
  let isBegunAtRequest = false
  let answers: string | undefined
  /** What was written before or elsewhere keeps the meaning that it had there. */
  let kept: { answers: string | undefined } | null = null
  const ofShown = (): DraftMeaning => (answers === shown() ? 'answer' : 'other')
  const seenAs = computed(() => shown() && `${session()?.threadId} ${shown()}`)
  const isRead = computed(() => (seenMs.get(seenAs.value ?? '') ?? 0) >= READ_MS)
  /** The request that somebody hadn't read when they began: a number answers it once they have. */
  const unread = ref<string>()
  const meaning = computed(() => {
    const isReadSince = isRead.value && !!unread.value && unread.value === shown()
    if (options.isAnswered() || (begun.value === 'other' && isReadSince)) return 'next'
    return begun.value ?? (shown() && !isRead.value ? 'next' : 'answer')
  })

  const hasWindowFocus = useWindowFocus()
  watch(
    () => [seenAs.value, isVisible() && hasWindowFocus.value && !isRead.value] as const,
    ([request, isToRead], _, onCleanup) => {
      if (!request || !isToRead) return
      const timer = setInterval(() => {
        if (!options.isCovered()) seenMs.set(request, (seenMs.get(request) ?? 0) + LOOK_AGAIN_MS)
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
    return isBeside || isUnaware ? 'other' : 'answer'
  }
  function follow(has: boolean): void {
    // Who takes words back to write others, which were to wait, has read nothing new yet.
    if (!has && begun.value === 'other' && !isOnItsWay.value) seenMs.delete(seenAs.value ?? '')
    const request = shown()
    answers = has ? kept?.answers : undefined
    begun.value = has ? (kept && request ? ofShown() : meaningOfNew()) : null
    if (!kept && begun.value === 'answer') answers = request
    unread.value = has && !kept && !isRead.value && !options.isAstray?.() ? request : undefined
    kept = null
    isBegunAtRequest = has && !!request
  }
  watch(hasContent, follow, { immediate: true })
  return {
    meaning,
    isPassing: () => !begun.value && !!shown() && !isRead.value && !options.isAnswered(),
    followsOthers: () => isOnItsWay.value || !!session()?.queuedPrompts.some(isHeardLater),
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
