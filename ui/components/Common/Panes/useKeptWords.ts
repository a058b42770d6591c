import { type InjectionKey, provide, reactive, watch } from 'vue'
import { useSharedDrafts } from '@/store/workspace/drafts/shared-drafts.ts'
import type { DraftPath } from '@/store/workspace/drafts/workspace-drafts.ts'

/** Whether something is written in the dialog that a window which goes keeps by itself. */
export const keptInDialog: InjectionKey<() => boolean> = Symbol('keptInDialog')
export const noteKeptWords = (isWritten: () => boolean): void => provide(keptInDialog, isWritten)

/**
 * Keeps what is written in a dialog for as long as it stands there: who sends it or calls it off has no more use for it, but a
 * window that goes means nothing by that. The next dialog about the same goes on with it. `about` is null while it is closed.
 * The answer marks what a field proposes as it gets the keyboard, but never what somebody wrote.
 */
export function useKeptWords(
  about: () => DraftPath | null,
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
      const path = ['dialog', ...subject]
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
