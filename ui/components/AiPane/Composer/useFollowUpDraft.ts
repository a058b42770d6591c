import { computed, type ComputedRef, ref, watch } from 'vue'
import type { PageAiSession } from '@/model/ai/page-session.ts'

export interface FollowUpDraft {
  /**
   * Whether the prompt answers the agent's request above it. Otherwise the text is a message that waits behind the request. If
   * the prompt is empty, this applies to a text that is begun now.
   */
  isAnswer: ComputedRef<boolean>
  /** Id of the request that the text answers. It is saved with the draft. */
  answers: () => string | undefined
  /** Call this before a saved draft is put into the prompt, with the id of the request that the draft answers. */
  expectKept: (answers: string | undefined) => void
}

/** A text answers the request that stood above the prompt when its first letter was written, and no later one. */
export function useFollowUpDraft(options: {
  session: () => PageAiSession | undefined
  hasContent: () => boolean
  shown: () => string | undefined
  isAnswered: () => boolean
  /** Whether the prompt contains a quote that was sent from another pane. */
  hasContext: () => boolean
}): FollowUpDraft {
  const { hasContent, hasContext, isAnswered, session } = options
  const shown = () => {
    const id = options.shown()
    // A request that was allowed is shown again with the same id if something has changed since. Count the repetitions, to tell
    // them apart.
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
