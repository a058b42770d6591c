import { pluralizeCount } from '@shared/count-text.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { pullRequestKey } from '@/model/app/keys.ts'
import type { InboxItem } from '@/model/inbox/inbox-item.ts'
import { REVIEW_COMMENTS } from '@/model/pull-requests/review/review-drafts.ts'
import { outlivesWindow } from '@/model/workspace/pane-drafts.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { useInbox } from '@/store/inbox/inbox.ts'
import { hasUnsentWords } from '@/store/inbox/thread-source.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useInboxWayBack } from './useInboxWayBack.ts'

/** Whether an agent waits for an answer. Marking the item as done doesn't answer it. */
const isAsked = ({ kind }: InboxItem) => ['aiPermission', 'aiQuestion', 'aiPlan'].includes(kind)

/** Whether the pull request has a review that isn't submitted yet. Marking the item as done keeps the review. */
function hasUnsentReview(state: AppState, { source }: InboxItem): boolean {
  if (source.kind !== 'pullRequest') return false
  const { projectId, pullId } = source
  return state.paneDrafts.some(draft => {
    const [kind, owner, ...rest] = draft.path
    const isOfIt =
      kind === REVIEW_COMMENTS
        ? owner === pullRequestKey(projectId, pullId)
        : String(kind).startsWith('pull-request') && owner === projectId && rest[0] === pullId
    return isOfIt && rest.at(-1) !== 'open-replies' && outlivesWindow(draft)
  })
}

export interface InboxDone {
  /** Marks several items as done, with a toast to undo it. */
  done: (items?: readonly InboxItem[], noun?: string) => void
  /** Marks only this item as done, even if others are checked. */
  doneWith: (item: InboxItem) => void
}
/** ID of the last toast. The next one replaces it, because several would cover the list. */
let lastToastId = ''
export function useInboxDone(): InboxDone {
  const { state } = useVelmora()
  const inbox = useInbox()
  const toasts = useToastQueue()
  const noteStep = useInboxWayBack()
  function mark(items: readonly InboxItem[], toastId: string): () => void {
    const keys = items.map(({ key }) => key)
    inbox.markInboxDone(items)
    return noteStep({
      keys,
      isAway: key => inbox.triage.value.resolved[key]?.reason === 'markedDone',
      bringBack() {
        toasts.remove(toastId)
        inbox.undoInboxDone(keys)
      },
      isTold: () => toasts.toasts.value.some(({ id }) => id === toastId),
    })
  }
  function markAndTell(items: readonly InboxItem[], noun: string): void {
    const id = crypto.randomUUID()
    const takeBack = mark(items, id)
    const asked = items.filter(isAsked).length
    const waits =
      asked > 1 ? `${asked} agents still wait for your answers.` : 'The agent still waits for your answer.'
    const hasReview = items.some(item => hasUnsentReview(state, item))
    const hasMessage = items.some(item => hasUnsentWords(state, item))
    const which = items.length === 1 ? items[0]!.title : ''
    toasts.remove(lastToastId)
    lastToastId = id
    toasts.add({
      id,
      title: `${pluralizeCount(items.length, noun)} marked done`,
      description: [
        which,
        asked && waits,
        hasReview && 'Your review is not sent yet.',
        hasMessage && 'Your message is not sent yet.',
      ]
        .filter(Boolean)
        .join(' · '),
      icon: 'i-lucide-check',
      actions: [{ label: 'Undo', color: 'neutral', variant: 'outline', onClick: takeBack }],
    })
  }
  /** If the selected item is among these, selects the next one. */
  function leave(items: readonly InboxItem[]): void {
    if (items.some(({ key }) => key === inbox.selectedInboxKey.value)) inbox.leaveInboxSelection()
  }
  return {
    done(chosen = inbox.inboxCheckedItems.value, noun = 'item') {
      leave(chosen)
      const items = chosen.filter(({ key }) => inbox.inboxItems.value.some(item => item.key === key))
      if (!items.length) return
      markAndTell(items, noun)
      inbox.clearInboxChecked()
    },
    doneWith(item) {
      leave([item])
      markAndTell([item], 'item')
    },
  }
}
