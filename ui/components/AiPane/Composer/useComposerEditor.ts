import type { AvailableCommand } from '@shared/ai/agent-options.ts'
import type { AiAttachment } from '@shared/ai/prompt-records.ts'
import type { JSONContent } from '@tiptap/core'
import Document from '@tiptap/extension-document'
import HardBreak from '@tiptap/extension-hard-break'
import Paragraph from '@tiptap/extension-paragraph'
import Text from '@tiptap/extension-text'
import { Placeholder, UndoRedo } from '@tiptap/extensions'
import { closeHistory } from '@tiptap/pm/history'
import type { EditorView } from '@tiptap/pm/view'
import { type Editor, useEditor } from '@tiptap/vue-3'
import { computed, type ComputedRef, type Ref, ref, type ShallowRef, watch } from 'vue'
import { keyEventMatchesBinding } from '@/commands/shortcuts/key-events.ts'
import { isWordKey } from '@/commands/shortcuts/word-key.ts'
import { focusOnceMade, restoreCursor } from '@/platform/editor-focus.ts'
import { isKeyboardFree } from '@/components/Common/Keyboard/keyboard-return.ts'
import { composerText, takeWordBack } from './composer-document.ts'
import { appAiContextNode, mentionNode, paneContextNode } from './composer-nodes.ts'
import { composerPaste } from './composer-paste.ts'
import type { SuggestionMenu } from './suggestion-menu.ts'
import { type ComposerPlace, useAtMentionSuggestions } from './useAtMentionSuggestions.ts'
import { type ComposerCommand, useComposerSlashCommands } from './useComposerSlashCommands.ts'
import { useEmojiSuggestion } from './useEmojiSuggestion.ts'
import { type PromptContexts, usePromptContexts } from './usePromptContexts.ts'
import { useTaskMentions } from './useTaskMentions.ts'

export interface ComposerEditor {
  editor: ShallowRef<Editor | undefined>
  text: Readonly<Ref<string>>
  /** Whether the prompt contains neither text nor mentions nor contexts. */
  isEmpty: ComputedRef<boolean>
  contexts: PromptContexts
  menus: readonly SuggestionMenu[]
  /** Whether a list of suggestions is open in which Enter picks a row. */
  isSuggesting: ComputedRef<boolean>
  /** Whether a mentioned agent can get the prompt in a new thread. */
  canLaunch: boolean
}

export function useComposerEditor(options: {
  label: string
  describedBy?: string
  place: () => ComposerPlace
  content?: JSONContent
  autofocus?: boolean
  /**
   * Asked before `autofocus` takes effect, as the editor may be created late at startup. Returns false if the focus is needed
   * elsewhere.
   */
  mayTakeKeyboard?: () => boolean
  placeholder?: () => string
  isDisabled?: () => boolean
  agentCommands: () => readonly AvailableCommand[]
  commands?: () => readonly ComposerCommand[]
  submit: () => unknown
  canLaunch?: boolean
  handleKeyDown: (event: KeyboardEvent) => boolean
  onAttachments: (attachments: AiAttachment[]) => void
  /** With this, text that is selected in a pane can be sent to the prompt. */
  sink?: {
    paneId: string
    tabId: () => string
    label: () => string
    whenReady: () => Promise<unknown>
  }
}): ComposerEditor {
  const { isDisabled = () => false, placeholder = () => '', place, sink } = options
  const text = ref('')

  const contexts = usePromptContexts({
    editor: () => editor.value,
    sink: sink && { ...sink, detail: () => place().cwd, canAccept: () => !isDisabled() },
    onAttachments: options.onAttachments,
  })
  const mentions = useAtMentionSuggestions({
    place,
    launch: options.canLaunch ? options.submit : undefined,
  })
  const tasks = useTaskMentions({
    place,
    pane: () => ({ tabId: sink?.tabId() ?? '', paneId: sink?.paneId ?? '' }),
    contexts: () => contexts,
  })
  const emoji = useEmojiSuggestion()
  const commands = useComposerSlashCommands({
    ofAgent: options.agentCommands,
    own: options.commands,
    submit: () => options.submit(),
  })
  const suggestions = [mentions, tasks, emoji, commands]

  let wasDeleting = false
  /** Makes deletions and pasted text undo steps of their own, even directly after typing. */
  function separateStep(view: EditorView, event: KeyboardEvent): void {
    const { key } = event
    if (['Alt', 'Control', 'Meta', 'Shift'].includes(key)) return
    const isDeleting = key === 'Backspace' || key === 'Delete'
    const isPasting = ['Mod+V', 'Mod+Shift+V'].some(keys => keyEventMatchesBinding(event, keys))
    if ((isDeleting && !wasDeleting) || isPasting || !view.state.selection.empty)
      view.dispatch(closeHistory(view.state.tr))
    wasDeleting = isDeleting
  }
  const editor = useEditor({
    extensions: [
      Document,
      Paragraph,
      Text,
      HardBreak,
      UndoRedo,
      Placeholder.configure({ placeholder }),
      mentionNode,
      paneContextNode,
      appAiContextNode,
      ...suggestions.map(({ extension }) => extension),
    ],
    content: options.content,
    autofocus: options.autofocus ? 'end' : false,
    editorProps: {
      attributes: {
        'aria-label': options.label,
        ...(options.describedBy && { 'aria-describedby': options.describedBy }),
        class: 'outline-none',
        role: 'textbox',
        'aria-multiline': 'true',
        'data-takes-words-back': '',
      },
      handleKeyDown(view, event) {
        separateStep(view, event)
        if (!isWordKey(event)) return options.handleKeyDown(event)
        if (editor.value?.isEditable) takeWordBack(editor.value)
        return true
      },
      // A mention inserts a space behind it. Ignore another one, which people type by habit.
      handleTextInput({ state: { doc } }, from, to, text) {
        const isAtBlank = text === ' ' && from === to && from > 1 && doc.textBetween(from - 1, from) === ' '
        return isAtBlank && doc.resolve(from - 1).nodeBefore?.type.name === mentionNode.name
      },
      handleDOMEvents: {
        // If no list is open, the editor must not handle Escape. It would stop the event, with which a surrounding dialog closes.
        keydown: (_, event) => event.key === 'Escape' && !suggestions.some(({ menu }) => menu.open),
      },
      ...composerPaste,
    },
    // Each line is a paragraph. By default, paragraphs are copied with empty lines between them.
    coreExtensionOptions: { clipboardTextSerializer: { blockSeparator: '\n' } },
    // Remove the error about a context that was too large. After this change it may fit.
    onUpdate: () => (contexts.contextError.value = null),
    onFocus: ({ editor: now }) => restoreCursor(now.view),
    onTransaction: ({ editor: now }) => (text.value = composerText(now)),
  })
  if (options.autofocus) focusOnceMade(editor, options.mayTakeKeyboard)
  /** Whether the editor had the focus when it was disabled. Browsers remove the focus then, so it is set again afterwards. */
  let hadFocus = false
  watch([isDisabled, editor], ([disabled, now]) => {
    if (!now) return
    if (disabled) hadFocus ||= now.isFocused
    now.setEditable(!disabled, false)
    if (disabled) return
    if (hadFocus && isKeyboardFree()) now.view.focus()
    hadFocus = false
  })
  // The placeholder is a decoration, which is only updated by a transaction.
  watch(placeholder, () => editor.value?.view.dispatch(editor.value.state.tr))

  return {
    editor,
    text,
    isEmpty: computed(() => !text.value.trim()),
    contexts,
    menus: suggestions.map(({ menu }) => menu),
    isSuggesting: computed(() => suggestions.some(({ menu }) => menu.takesKeys)),
    canLaunch: options.canLaunch ?? false,
  }
}
