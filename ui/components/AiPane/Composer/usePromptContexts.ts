import type { AiAttachment, PaneContext } from '@shared/ai/prompt-records.ts'
import type { Editor } from '@tiptap/core'
import { onScopeDispose, type Ref, ref } from 'vue'
import { parsePaneContextPayload, PROMPT_CONTEXT_CHAR_LIMIT } from '@/model/ai/prompt/pane-contexts.ts'
import { totalContextTextLength } from '@/model/workspace/tabs/text-elision.ts'
import { isAtField } from '@/platform/hand.ts'
import { AI_PROMPT_SINK } from '@/store/workspace/routing/context-routing.ts'
import { useContextSinks } from '@/store/workspace/routing/context-sinks.ts'

export type OfferedContext = PaneContext & { attachments?: AiAttachment[] }

export interface PromptContexts {
  contextError: Ref<string | null>
  /** Returns false if the prompt has no room for the context. */
  insertContext: (context: OfferedContext) => boolean
}

/** Finds the contexts in the prompt. Each is a pill in the text, and is removed with it. */
export function paneContextSnapshots(editor: Editor): PaneContext[] {
  const found = new Map<string, PaneContext>()
  editor.state.doc.descendants(({ attrs, type }) => {
    const context = type.name === 'aiPaneContext' ? parsePaneContextPayload(attrs.snapshot) : null
    if (context) found.set(context.id, context)
  })
  return [...found.values()]
}

export function usePromptContexts(options: {
  editor: () => Editor | undefined
  onAttachments: (attachments: AiAttachment[]) => void
  /** Describes the prompt as a target for text from panes. Without it, the prompt isn't offered as a target. */
  sink?: {
    paneId: string
    tabId: () => string
    label: () => string
    detail: () => string
    canAccept: () => boolean
    whenReady: () => Promise<unknown>
  }
}): PromptContexts {
  const contextError = ref<string | null>(null)

  function insert({ attachments, ...context }: OfferedContext, isFromElsewhere: boolean): boolean {
    const editor = options.editor()
    if (!editor) return false
    const held = paneContextSnapshots(editor)
    if (held.some(({ id }) => id === context.id)) return true
    if (totalContextTextLength([...held, context]) > PROMPT_CONTEXT_CHAR_LIMIT) {
      contextError.value = 'This prompt already carries as much context as it can hold.'
      return false
    }
    contextError.value = null
    const { id: contextId, label, detail, locator } = context
    const attrs = { contextId, contextKind: locator.kind, label, detail, snapshot: context }
    const blank = { type: 'text', text: ' ' }
    const pill = [{ type: 'aiPaneContext', attrs }, blank]
    const { $from } = editor.state.selection
    const chain = editor.chain().focus()
    // A context that is sent from another pane arrives a moment later. If the person is typing here by then, put it before their
    // paragraph.
    if (isFromElsewhere && editor.isFocused && isAtField())
      chain.insertContentAt($from.start(), pill, { updateSelection: false })
    // Separate the pill from the word before it with a space. Otherwise, deleting that word would delete the pill as well.
    else chain.insertContent(/\S$/.test($from.nodeBefore?.text ?? '') ? [blank, ...pill] : pill)
    chain.run()
    if (attachments?.length) options.onAttachments(attachments)
    return true
  }

  const insertContext = (context: OfferedContext) => insert(context, false)

  const { sink } = options
  if (sink?.paneId) {
    const { canAccept, paneId, whenReady } = sink
    // A prompt outside the workspace, such as in the assistant's rail, only accepts text that was selected in its own view.
    const isOutside = !sink.tabId()
    const remove = useContextSinks().register(paneId, {
      sinkId: AI_PROMPT_SINK,
      paneId,
      get tabId() {
        return sink.tabId()
      },
      get label() {
        return sink.label() || 'AI thread'
      },
      get detail() {
        return sink.detail()
      },
      accepts: '*',
      canAccept: ({ origin }) => canAccept() && (!isOutside || origin.paneId === paneId),
      async accept(context) {
        await whenReady()
        return insert(context, true)
      },
      insertPrompt: text => {
        const editor = options.editor()
        // End with a space, so that the next word is separate.
        if (editor)
          editor
            .chain()
            .focus()
            .insertContent({ type: 'text', text: `${text} ` })
            .run()
      },
    })
    onScopeDispose(remove)
  }
  return { contextError, insertContext }
}
