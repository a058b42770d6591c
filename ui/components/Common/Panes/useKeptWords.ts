import { type InjectionKey, provide, reactive, watch } from 'vue'
import { useSharedDrafts } from '@/store/workspace/drafts/shared-drafts.ts'
import type { DraftPart, DraftPath } from '@/model/workspace/pane-drafts.ts'

/** Whether the surrounding dialog contains an edited text. The text is stored, so closing the window doesn't lose it. */
export const keptInDialog: InjectionKey<() => boolean> = Symbol('keptInDialog')
export const noteKeptWords = (isWritten: () => boolean): void => provide(keptInDialog, isWritten)

/**
 * Stores the text of a dialog while it is open. Closing the dialog deletes the stored text. If the window is closed instead, the
 * next dialog about the same subject continues with it. `about` is null while the dialog is closed. Call the returned function on
 * focus: it selects a proposed text, but not one that the person wrote.
 */
export function useKeptWords(
  about: () => readonly DraftPart[] | null,
  fields: Record<string, unknown>,
): (focus: FocusEvent) => void {
  const drafts = useSharedDrafts()
  const form = reactive(fields)
  let before: Record<string, unknown> = {}
  const isWritten = () => Object.entries(before).some(([field, value]) => form[field] !== value)
  noteKeptWords(isWritten)
  watch(
    () => JSON.stringify(about()),
    (_, __, onCleanup) => {
      const subject = about()
      before = subject ? { ...form } : {}
      if (!subject) return
      const path: DraftPath = ['dialog', ...subject]
      Object.assign(form, drafts.get('', path)?.value)
      const stop = watch(
        () => ({ ...form }),
        value => {
          if (isWritten()) drafts.set({ paneId: '', path, value, lifetime: {} })
          else drafts.delete('', path)
        },
      )
      onCleanup(() => {
        stop()
        drafts.delete('', path)
      })
    },
    { immediate: true },
  )
  return ({ target }) => isWritten() || (target as HTMLInputElement).select()
}
