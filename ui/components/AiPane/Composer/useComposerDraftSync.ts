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
/** Who writes on without a pause loses no more than that when everything ends at once. */
const LONGEST_UNSAVED_MS = 1000
const RESTORE_LIMIT_MS = 3000

type Draft = Pick<ComposerDraft, 'document' | 'text'>
const isSameDraft = (one: Draft, other: Draft | null) =>
  one.text === other?.text && JSON.stringify(one.document) === JSON.stringify(other.document)

/**
 * Keeps what is being written with its thread, and brings it back when the thread is shown again. Wherever else the thread is
 * open stands the same: the words that were written last.
 */
export function useComposerDraftSync(options: {
  sessionKey: () => string
  cwd: () => string
  session: () => PageAiSession | undefined
  editor: () => Editor | undefined
  onEdited: () => void
  /** The request that is answered by what stands in the prompt. */
  answers: () => string | undefined
  /** Before what was written earlier or elsewhere is put in. */
  onKept: (answers: string | undefined) => void
}): {
  syncComposerDraft: () => void
  /** What was written before is there, or there was nothing. */
  whenRestored: Promise<void>
} {
  const store = useVelmora()
  const readDraft = (editor: Pick<Editor, 'state'>): Draft => ({
    text: composerText(editor),
    document: composerDocument(editor, options.answers()),
  })
  let save: (() => void) | null = null
  /** What the thread and this prompt had in common last. */
  let shared: Draft | null = null
  /** Somebody has written here since the prompt got the keyboard. */
  let isWrittenIn = false
  let areNamesChecked = false
  let settle = (): void => {}
  const whenRestored = new Promise<void>(resolve => (settle = resolve))
  // A thread that doesn't come keeps nobody waiting.
  const limit = setTimeout(() => settle(), RESTORE_LIMIT_MS)
  onScopeDispose(() => clearTimeout(limit))

  function flush(): void {
    // A thread that is still to come takes it then.
    if (!options.session()) return
    save?.()
    save = null
  }
  const flushSoon = useDebounceFn(flush, SAVE_DELAY_MS, { maxWait: LONGEST_UNSAVED_MS })
  function remember({ state }: Editor): void {
    const key = options.sessionKey()
    // A long text isn't gone through at each letter.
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
        // When a thread comes, what was kept and all that was typed until then meet in it.
        if (!isAiSessionView(options.session())) flush()
        else void flushSoon()
      }
      editor.on('update', update)
      const leave = () => {
        isWrittenIn = false
        flush()
      }
      editor.on('blur', leave)
      // What comes next may close the pane, and with it the thread would be let go before its draft.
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

  /** What was named and is gone becomes text, whatever is typed on meanwhile. */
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
      // What was typed before the thread came stands only here.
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
