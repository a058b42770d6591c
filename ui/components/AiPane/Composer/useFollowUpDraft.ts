import { pendingQuestionKey } from '@shared/ai/questions.ts'
import { readonly, type Ref, ref, watch } from 'vue'
import { isAiSessionView, type PageAiSession } from '@/model/ai/page-session.ts'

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

/** Whether what stands in the prompt was begun before the agent asked what it now asks: then it is no answer to that. */
export function useFollowUpDraft(options: {
  session: () => PageAiSession | undefined
  hasContent: () => boolean
  /** The request that stands above the prompt. */
  shown: () => string | undefined
  /** How often all of it was replaced by other words. */
  rewrites: () => number
  /** Something was sent here from another pane. */
  hasContext: () => boolean
  whenRestored: Promise<unknown>
}): Readonly<Ref<boolean>> {
  const { hasContent, hasContext, rewrites, session, shown } = options
  const isFollowUp = ref(false)
  const asked = () => listAsked(session())
  let askedAt = -Infinity
  function noteNew(): void {
    askedAt = performance.now()
    if (hasContent()) isFollowUp.value = true
  }
  watch(asked, (now, before) => now.some(id => !before.includes(id)) && noteNew())
  // The one before it was answered, here or elsewhere, and this one waited behind it. Who steps to it by hand has read both.
  watch(shown, (now, before) => now && before && !asked().includes(before) && noteNew())
  /** It may have been begun as an answer before, here or on another device. */
  const wasBegunAsAnswer = () => {
    const now = session()
    return !!now && (now.composer?.begunAtMs ?? 0) - askedAtOf(now) > UNREAD_MS
  }
  /** What is written here is begun as it appears. */
  const isFromElsewhere = () => Date.now() - (session()?.composer?.begunAtMs ?? Infinity) > UNREAD_MS
  let isRestored = false
  watch([hasContent, rewrites], ([has]) => {
    if (!isRestored) return
    const isUnread = performance.now() - askedAt < UNREAD_MS && !(isFromElsewhere() && wasBegunAsAnswer())
    // Who sends the agent an error doesn't mean to refuse the step for which it waits.
    isFollowUp.value = has && (isUnread || (!!session()?.pendingPermissions.length && hasContext()))
  })
  // It may have been begun as an answer, here or on another device.
  void options.whenRestored.then(() => {
    isRestored = true
    isFollowUp.value = hasContent() && asked().length > 0 && !wasBegunAsAnswer()
  })
  return readonly(isFollowUp)
}
