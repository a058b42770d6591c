import type { UnsentPrompt } from '@shared/contract/ai.ts'
import type { Editor } from '@tiptap/core'
import type { Transaction } from '@tiptap/pm/state'
import { nextTick } from 'vue'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { applyComposerContent, savedComposerDocument } from './composer-document.ts'

/** By new thread, the thread whose prompt it has taken since the window was opened, or null. No prompt is taken twice. */
const taken = new Map<string, string | null>()

/**
 * Takes a prompt that was begun in the project, but not sent, over into a new thread. It is selected at first: text that is typed
 * at once replaces it, and it then stays in its own thread. Otherwise, both would be sent as one.
 */
export function useBegunPrompt(options: {
  sessionKey: string
  editor: () => Editor | undefined
  mayTake: () => boolean
  whenRestored: Promise<void>
  syncComposerDraft: () => void
}): (prompt: UnsentPrompt) => Promise<boolean> {
  async function removeFrom(threadId: string): Promise<void> {
    options.syncComposerDraft()
    const nothing = { text: '', attachments: [], document: null }
    await invokeBackend('update_ai_session_composer', { threadId, ...nothing })
    // Deletes the thread, as it has no prompt.
    await invokeBackend('detach_ai_session_thread', { threadId })
  }
  return async ({ id: threadId }) => {
    const { sessionKey } = options
    if (taken.has(sessionKey)) return taken.get(sessionKey) === threadId
    if ([...taken.values()].includes(threadId)) return false
    taken.set(sessionKey, null)
    const [thread] = await Promise.all([
      invokeBackend('get_ai_session_view', { threadId }),
      options.whenRestored,
    ])
    const editor = options.editor()
    if (!thread || thread.composer.attachments.length || !editor || !options.mayTake()) return false
    taken.set(sessionKey, threadId)
    applyComposerContent(editor, savedComposerDocument(editor, thread.composer))
    editor.commands.selectAll()

    const follow = ({ transaction }: { transaction: Transaction }) => {
      // The editor also replaces its content by itself, for example to check the names in it.
      if (!transaction.docChanged || transaction.getMeta('preventUpdate')) return
      editor.off('beforeTransaction', follow)
      const { doc, selection } = editor.state
      const isAll = selection.from <= 1 && selection.to >= doc.content.size - 1
      const isReplaced = isAll && transaction.doc.textContent !== ''
      if (isReplaced) return
      void nextTick(() => removeFrom(threadId)).catch((error: unknown) =>
        console.warn('[ai-session] removing a taken prompt failed:', error),
      )
    }
    editor.on('beforeTransaction', follow)
    return true
  }
}
