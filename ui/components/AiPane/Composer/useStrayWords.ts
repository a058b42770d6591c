import type { Editor, EditorEvents } from '@tiptap/core'
import { computed, type ComputedRef, onScopeDispose, shallowRef, watch } from 'vue'
import {
  endStray,
  isStray,
  noteHeldBack,
  noteStray,
  type StrayWords,
} from '@/commands/shortcuts/stray-words.ts'
import { isInPassing, stayThere } from '@/commands/shortcuts/way-to-request.ts'
import { READ_MS, SETTLE_MS } from '@/components/Common/Keyboard/haste.ts'
import { applyComposerContent, composerText } from './composer-document.ts'

/**
 * Words that may have been meant for where the person was before they answered the agent, or that may not be meant as the answer
 * that they would be: one key alone doesn't send them.
 */
export function useStrayWords(options: {
  editor: () => Editor | undefined
  syncComposerDraft: () => void
  /** Sent, what stands there would answer the agent, and may have been written for something else. */
  mayBeNoAnswer: () => boolean
  notice: () => void
}): {
  isStray: ComputedRef<boolean>
  /** A key was pressed to send them. */
  isHeldBack: ComputedRef<boolean>
  /** The next key that sends would only ask. */
  asksFirst: () => boolean
  /** `waits`: the key refuses nothing. */
  holdsBack: (event: KeyboardEvent, waits?: boolean) => boolean
} {
  /** As it stood when a key was to send it, if nothing was written since. */
  const unsent = shallowRef<Editor['state']['doc'] | null>(null)
  let heldBackAt = -Infinity
  /** Where the key would have begun a line. */
  let lineAt = Infinity
  /** What stood there before. */
  let before: Editor['state']['doc'] | undefined
  const words: StrayWords = {
    take(mayHaveLines) {
      const editor = options.editor()
      if (!editor || !before) return ''
      const { schema } = editor.state
      const [all, first] = [editor.state.doc, before].map(doc =>
        composerText({ state: { doc, schema } as Editor['state'] }),
      )
      const text = all!.startsWith(first!) ? all!.slice(first!.length).trimEnd() : ''
      if (!text || (text.includes('\n') && !mayHaveLines)) return ''
      applyComposerContent(editor, before.toJSON())
      options.syncComposerDraft()
      return text
    },
  }
  const isOwn = computed(() => isStray(words))
  const isDoubtful = () => isOwn.value || options.mayBeNoAnswer()
  function edit({ editor, transaction }: EditorEvents['update']): void {
    // Who writes on at once hasn't looked, and begins another sentence.
    const isNextLine =
      unsent.value?.eq(transaction.before) === true &&
      performance.now() - heldBackAt < READ_MS &&
      editor.state.selection.from > lineAt
    unsent.value = null
    if (!isOwn.value) {
      before = transaction.before
      if (isInPassing(editor.view.dom)) noteStray(words)
    } else if (editor.isEmpty || editor.state.doc.eq(before!)) endStray()
    if (isNextLine && !editor.view.composing) editor.commands.command(({ tr }) => !!tr.split(lineAt))
  }
  watch(
    options.editor,
    (editor, _, onCleanup) => {
      editor?.on('update', edit)
      onCleanup(() => editor?.off('update', edit))
    },
    { immediate: true },
  )
  onScopeDispose(() => isOwn.value && endStray())
  return {
    isStray: isOwn,
    isHeldBack: computed(() => unsent.value !== null && isDoubtful()),
    asksFirst: () => unsent.value === null && isDoubtful(),
    holdsBack(event, waits = false) {
      const editor = options.editor()
      if (!editor || !isDoubtful()) return false
      const { altKey, ctrlKey, key, metaKey, repeat, shiftKey, timeStamp } = event
      const { doc, selection } = editor.state
      // Nobody has read sooner that it wasn't sent: an empty line is written as fast. What came since from elsewhere, such as a
      // quote, hasn't been seen either.
      const isConfirmed = unsent.value?.eq(doc) === true && timeStamp - heldBackAt > SETTLE_MS
      if (!repeat && (isConfirmed || (waits && !isOwn.value))) {
        unsent.value = null
        if (isOwn.value) {
          endStray()
          stayThere()
        }
        if (!waits) options.notice()
        return false
      }
      // Where it is meant a new line may follow.
      const isLine = key === 'Enter' && !altKey && !ctrlKey && !metaKey && !shiftKey
      lineAt = isLine ? selection.to : Infinity
      unsent.value = doc
      heldBackAt = timeStamp
      noteHeldBack()
      return true
    },
  }
}
