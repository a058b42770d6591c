import { computed } from 'vue'
import { useShortcutKbds } from '@/commands/shortcuts/shortcut-labels.ts'
import {
  lastCopyableAssistantMessage,
  lastRevertableChangeMessage,
} from '@/model/ai/transcript/message-pickers.ts'
import type { UiMessage } from '@/model/ai/ui-message.ts'
import type { TranscriptShortcutKbds } from '../Context/transcript-keys.ts'

/** The shortcuts for "copy" and "undo", to show on messages. They are shown only on the message to which they apply. */
export function useTranscriptShortcutKbds(
  messages: () => readonly UiMessage[],
  isEnabled: () => boolean,
): TranscriptShortcutKbds {
  const kbdsOf = useShortcutKbds()
  const copyable = computed(() => isEnabled() && lastCopyableAssistantMessage(messages())?.id)
  const revertable = computed(() => isEnabled() && lastRevertableChangeMessage(messages())?.id)
  return {
    copy: id => (id === copyable.value ? kbdsOf('copyLastAiResponse') : []),
    undo: id => (id === revertable.value ? kbdsOf('revertAiLastTurnFiles') : []),
  }
}
