import { computed, type ComputedRef, ref, watch } from 'vue'
import type { PageAiSession } from '@/model/ai/page-session.ts'

export interface FollowUpDraft {
  /**
   * Whether the prompt answers the agent's request above it. Otherwise the text is a message that waits behind the request. For an
   * empty prompt: what a text written now would be.
   */
  isAnswer: ComputedRef<boolean>
  /** The id of the request that the text answers, which is saved with the draft. */
  answers: () => string | undefined
  /** To be called before a saved draft is put into the prompt, with the request that it answers. */
  expectKept: (answers: string | undefined) => void
}

/** A text answers the request that stood above the prompt when its first letter was written, and no later one. */
export function useFollowUpDraft(options: {
  session: () => PageAiSession | undefined
  hasContent: () => boolean
  shown: () => string | undefined
  isAnswered: () => boolean
  /** The prompt holds a quote that was sent from another pane. */
  hasContext: () => boolean
}): FollowUpDraft {
  const { hasContent, hasContext, isAnswered, session } = options
  const shown = () => {
    const id = options.shown()
    // When something has changed since a request was allowed, the request appears again with the same id. Tell the two apart.
    const again = session()?.pendingPermissions.filter(({ news }) => news).length
    return id && again ? `${id} again ${again}` : id
  }
  const answers = ref<string>()
  let kept: { answers: string | undefined } | null = null
  function begin(): string | undefined {
    // Text sent here from a terminal must not reject the agent's request.
    const isQuote = hasContext() && !!session()?.pendingPermissions.length
    return isAnswered() || isQuote ? undefined : shown()
  }
  watch(
    hasContent,
    has => {
      const before = kept
      kept = null
      answers.value = has ? (before ? before.answers : begin()) : undefined
    },
    { immediate: true },
  )
  return {
    isAnswer: computed(() => !isAnswered() && (!hasContent() || answers.value === shown())),
    answers: () => answers.value,
    expectKept(answered) {
      if (hasContent()) answers.value = answered
      else kept = { answers: answered }
    },
  }
}
