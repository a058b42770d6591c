import type { Editor } from '@tiptap/core'
import { useEventListener } from '@vueuse/core'
import { onScopeDispose, watch } from 'vue'
import { isAiSessionView, type PageAiSession } from '@/model/ai/page-session.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import {
  applyComposerContent,
  composerDocument,
  composerText,
  forgetEdits,
  restoreComposerDocument,
} from './composer-document.ts'

const SAVE_DELAY_MS = 250
const RESTORE_LIMIT_MS = 3000

/** Keeps what is being written with its thread, and brings it back when the thread is shown again. */
export function useComposerDraftSync(options: {
  sessionKey: () => string
  session: () => PageAiSession | undefined
  editor: () => Editor | undefined
  onEdited: () => void
}): {
  syncComposerDraft: () => void
  /** What was written before is there, or there was nothing. */
  whenRestored: Promise<void>
} {
  const store = useVelmora()
  let timer: ReturnType<typeof setTimeout> | undefined
  let save: (() => void) | null = null
  let isEdited = false
  let isRestored = false
  let settle = (): void => {}
  const whenRestored = new Promise<void>(resolve => (settle = resolve))
  // A thread that doesn't come keeps nobody waiting.
  const limit = setTimeout(() => settle(), RESTORE_LIMIT_MS)
  onScopeDispose(() => clearTimeout(limit))

  function flush(): void {
    clearTimeout(timer)
    save?.()
    save = null
  }
  function remember({ state }: Editor): void {
    const key = options.sessionKey()
    // A long text isn't gone through at each letter.
    save = () =>
      store.updateAiSessionComposer(key, {
        text: composerText({ state }),
        document: composerDocument({ state }),
      })
  }
  watch(
    options.editor,
    (editor, _, onCleanup) => {
      if (!editor) return
      const update = () => {
        isEdited = true
        options.onEdited()
        remember(editor)
        clearTimeout(timer)
        timer = setTimeout(flush, SAVE_DELAY_MS)
      }
      editor.on('update', update)
      editor.on('blur', flush)
      // What comes next may close the pane, and with it the thread would be let go before its draft.
      const flushBeforeCommand = ({ ctrlKey, metaKey }: KeyboardEvent): void => {
        if (ctrlKey || metaKey) flush()
      }
      const { dom } = editor.view
      dom.addEventListener('keydown', flushBeforeCommand)
      onCleanup(() => {
        editor.off('update', update)
        editor.off('blur', flush)
        dom.removeEventListener('keydown', flushBeforeCommand)
      })
    },
    { immediate: true },
  )
  onScopeDispose(flush)
  useEventListener(window, 'pagehide', flush)

  watch(
    () => {
      const session = options.session()
      return [options.editor(), isAiSessionView(session) ? session.composer : null] as const
    },
    async ([editor, composer]) => {
      if (!editor || !composer || isRestored || isEdited) return
      if ((!composer.text && !composer.document) || composerText(editor)) return settle()
      isRestored = true
      const key = options.sessionKey()
      const document = await restoreComposerDocument(editor, composer, options.session()?.cwd ?? '')
      if (!isEdited && !editor.isDestroyed && key === options.sessionKey()) {
        applyComposerContent(editor, document)
        forgetEdits(editor)
      }
      settle()
    },
    { immediate: true },
  )
  return {
    whenRestored,
    syncComposerDraft() {
      const editor = options.editor()
      if (!editor) return
      remember(editor)
      flush()
    },
  }
}
