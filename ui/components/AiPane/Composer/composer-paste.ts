import { Slice } from '@tiptap/pm/model'
import type { EditorProps } from '@tiptap/pm/view'
import { plainTextDocument } from '@/model/ai/prompt/prompt-document.ts'
import { rememberCopiedContexts } from './composer-nodes.ts'

const CHIP = / data-(ai-mention|pane-context|app-ai-context)=/

/**
 * What is pasted into a prompt comes as text: its formatting would cost a table its columns, code its indents and a link its
 * address. Only chips come with it.
 */
export const composerPaste: Pick<EditorProps, 'clipboardTextParser' | 'handlePaste' | 'transformCopied'> = {
  transformCopied(slice) {
    rememberCopiedContexts(slice)
    return slice
  },
  // With its empty lines, which the editor's own way would drop.
  clipboardTextParser: (text, _place, _plain, { state }) =>
    Slice.maxOpen(state.schema.nodeFromJSON(plainTextDocument(text)).content),
  handlePaste(view, { clipboardData }) {
    const text = clipboardData?.getData('text/plain')
    if (!text || CHIP.test(clipboardData!.getData('text/html'))) return false
    return view.pasteText(text)
  },
}
