/*
 * Ends an inline editor and offers to bring it back. `clearBy` returns the function that restores
 * the drafts, which the toast's undo calls before it focuses the reopened editor.
 */
import { nextTick } from 'vue'
import { toPlainExcerpt } from '@/model/app/texts/text-excerpts.ts'
import { FIELDS } from '@/platform/hand.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { state } from '@/store/app/state.ts'
import { createUndoToastManager, type ShowUndoToast } from '@/store/app/undo-toasts.ts'
import { useSharedDrafts } from '@/store/workspace/drafts/shared-drafts.ts'

let showUndoToast: ShowUndoToast | undefined
const listFields = () => [...document.querySelectorAll<HTMLElement>(FIELDS)]

/** Cancels an inline editor by calling `end`. Shows a toast whose "Undo" button restores the editor and its text. */
export function discardWords(text: string, end: () => void): void {
  const bringBack = useSharedDrafts().clearBy(end)
  // Nothing can be restored, so no toast is shown.
  if (!bringBack) return
  showUndoToast ??= createUndoToastManager(state, useToastQueue)
  showUndoToast({
    title: 'Changes discarded',
    description: toPlainExcerpt(text, 100),
    async undo() {
      // Notes the fields that exist before the restore. The first one that is new after the next
      // render gets the focus.
      const before = new Set(listFields())
      if (!bringBack()) throw new Error('You have written something else there since.')
      await nextTick()
      listFields()
        .find(field => !before.has(field))
        ?.focus()
    },
  })
}
