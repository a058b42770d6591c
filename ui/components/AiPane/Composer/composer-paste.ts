import { Slice } from '@tiptap/pm/model'
import type { EditorProps } from '@tiptap/pm/view'
import { plainTextDocument } from '@/model/ai/prompt/prompt-document.ts'
import { rememberCopiedContexts } from './composer-nodes.ts'

const CHIP = / data-(ai-mention|pane-context|app-ai-context)=/

/**
 * Pastes text without formatting: HTML would lose the columns of a table, the indentation of code and the address of a link.
 * Only mentions and contexts are pasted as HTML.
 */
export const composerPaste: Pick<EditorProps, 'clipboardTextParser' | 'handlePaste' | 'transformCopied'> = {
  transformCopied(slice) {
    rememberCopiedContexts(slice)
    return slice
  },
  // Pasted text keeps its empty lines, which the editor's own parser drops.
  clipboardTextParser: (text, _place, _plain, { state }) =>
    Slice.maxOpen(state.schema.nodeFromJSON(plainTextDocument(text)).content),
  handlePaste(view, { clipboardData }) {
    const text = clipboardData?.getData('text/plain')
    if (!text || CHIP.test(clipboardData!.getData('text/html'))) return false
    return view.pasteText(text)
  },
}
