import type { UiMessage } from '../ui-message.ts'

export function lastCopyableAssistantMessage(messages: readonly UiMessage[]): UiMessage | null {
  return messages.findLast(({ metadata, role }) => role === 'assistant' && metadata.copyText) ?? null
}
/** Finds the message whose file changes can be reverted: only the latest ones, and only once. */
export function lastRevertableChangeMessage(messages: readonly UiMessage[]): UiMessage | null {
  const last = messages.findLast(({ metadata }) => metadata.fileChanges && metadata.turnId)
  return last && !last.metadata.fileChanges!.reverted ? last : null
}
