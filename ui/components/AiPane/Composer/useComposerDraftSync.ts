import type { ComposerDraft } from '@shared/ai/session-records.ts'
import type { Editor } from '@tiptap/core'
import { useDebounceFn, useEventListener } from '@vueuse/core'
import { onScopeDispose, watch } from 'vue'
import { isAiSessionView, type PageAiSession } from '@/model/ai/page-session.ts'
import { joinDocuments, type PromptNode } from '@/model/ai/prompt/prompt-document.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import {
  type ComposerDocument,
  applyComposerContent,
  applyOtherChange,
  composerDocument,
  composerText,
  forgetEdits,
  restoreComposerDocument,
  savedComposerDocument,
} from './composer-document.ts'

const SAVE_DELAY_MS = 250
/** While the person types without a pause, the draft is saved at least this often. */
const LONGEST_UNSAVED_MS = 1000
const RESTORE_LIMIT_MS = 3000

type Draft = Pick<ComposerDraft, 'document' | 'text'>
const isSameDraft = (one: Draft, other: Draft | null) =>
  one.text === other?.text && JSON.stringify(one.document) === JSON.stringify(other.document)

/**
 * Saves the draft with its session and restores it when the thread is shown again. Prompts of the same thread in other places
 * show the same draft.
 */
export function useComposerDraftSync(options: {
  sessionKey: () => string
  cwd: () => string
  session: () => PageAiSession | undefined
  editor: () => Editor | undefined
  onEdited: () => void
  answers: () => string | undefined
  /** Called before a saved draft is put into the editor, with the id of the request that it answers. */
  onKept: (answers: string | undefined) => void
}): {
  syncComposerDraft: () => void
  /** Resolves when the saved draft is in the editor, or when there is none. */
  whenRestored: Promise<void>
} {
  const store = useVelmora()
  const readDraft = (editor: Pick<Editor, 'state'>): Draft => ({
    text: composerText(editor),
    document: composerDocument(editor, options.answers()),
  })
  let save: (() => void) | null = null
  /**
   * The last draft that was the same in this prompt and in the session. Later changes on both sides are merged by comparing with
   * it.
   */
  let shared: Draft | null = null
  /** Whether the person has typed here since the prompt got the focus. */
  let isWrittenIn = false
  let areNamesChecked = false
  let settle = (): void => {}
  const whenRestored = new Promise<void>(resolve => (settle = resolve))
  // Stop waiting for the draft after a while, as the thread may never load.
  const limit = setTimeout(() => settle(), RESTORE_LIMIT_MS)
  onScopeDispose(() => clearTimeout(limit))

  function flush(): void {
    if (!options.session()) return
    save?.()
    save = null
  }
  const flushSoon = useDebounceFn(flush, SAVE_DELAY_MS, { maxWait: LONGEST_UNSAVED_MS })
  function remember({ state }: Editor): void {
    const key = options.sessionKey()
    // Serialize the draft only when it is saved, not for each letter, as that is slow for long texts.
    save = () => {
      shared = readDraft({ state })
      store.updateAiSessionComposer(key, shared)
    }
  }
  function syncComposerDraft(): void {
    const editor = options.editor()
    if (!editor) return
    remember(editor)
    flush()
  }
  watch(
    options.editor,
    (editor, _, onCleanup) => {
      if (!editor) return
      const update = () => {
        options.onEdited()
        isWrittenIn = true
        remember(editor)
        // Until the session is loaded, save each change immediately: loading merges the saved draft into the session.
        if (!isAiSessionView(options.session())) flush()
        else void flushSoon()
      }
      editor.on('update', update)
      const leave = () => {
        isWrittenIn = false
        flush()
      }
      editor.on('blur', leave)
      // Save the draft before any shortcut runs. It may close the pane, and the session with it.
      const flushBeforeCommand = ({ ctrlKey, metaKey }: KeyboardEvent): void => {
        if (ctrlKey || metaKey) flush()
      }
      const { dom } = editor.view
      dom.addEventListener('keydown', flushBeforeCommand)
      onCleanup(() => {
        editor.off('update', update)
        editor.off('blur', leave)
        dom.removeEventListener('keydown', flushBeforeCommand)
      })
    },
    { immediate: true },
  )
  onScopeDispose(flush)
  useEventListener(window, 'pagehide', flush)

  /** Turns mentions of deleted tasks, files and the like into plain text. Checks again if the person typed meanwhile. */
  async function checkNames(editor: Editor): Promise<void> {
    areNamesChecked = true
    const { doc } = editor.state
    const checked = await restoreComposerDocument(editor, readDraft(editor), options.cwd())
    if (editor.isDestroyed) return
    if (editor.state.doc !== doc) return checkNames(editor)
    if (editor.schema.nodeFromJSON(checked).eq(doc)) return
    applyComposerContent(editor, checked)
    forgetEdits(editor)
  }
  watch(
    () => [options.editor(), options.session()?.composer] as const,
    async ([editor, composer]) => {
      if (!editor || !composer) return
      if (isSameDraft(composer, shared) || composer !== options.session()?.composer) return settle()
      const kept = savedComposerDocument(editor, composer)
      if (composer.text.trim()) options.onKept((composer.document as ComposerDocument | null)?.answers)
      if (shared) applyOtherChange(editor, savedComposerDocument(editor, shared), kept, isWrittenIn)
      // Text that was typed before the session was loaded isn't saved yet. Put it behind the saved draft.
      else applyComposerContent(editor, joinDocuments(kept, editor.getJSON() as PromptNode, true))
      shared = composer
      forgetEdits(editor)
      if (save) syncComposerDraft()
      if (!areNamesChecked && isAiSessionView(options.session())) await checkNames(editor)
      settle()
    },
    { immediate: true },
  )
  return { whenRestored, syncComposerDraft }
}
