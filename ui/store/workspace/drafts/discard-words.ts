import { toPlainExcerpt } from '@/model/app/texts/text-excerpts.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { state } from '../../app/state.ts'
import { createUndoToastManager, type ShowUndoToast } from '../../app/undo-toasts.ts'
import { useSharedDrafts } from './shared-drafts.ts'

let showUndoToast: ShowUndoToast | undefined

/** For "Cancel" beside a text in a page: it ends the edit, and a message brings back the editor with what was written there. */
export function discardWords(text: string, end: () => void): void {
  const bringBack = useSharedDrafts().clearBy(end)
  if (!bringBack) return
  showUndoToast ??= createUndoToastManager(state, useToastQueue)
  showUndoToast({
    title: 'Changes discarded',
    description: toPlainExcerpt(text, 100),
    undo() {
      if (!bringBack()) throw new Error('You have written something else there since.')
    },
  })
}
