import type { MessageReaction } from '@shared/ai/session-records.ts'
import { computed } from 'vue'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { recordEmojiUse } from './emoji-usage.ts'

export interface ReactionChip {
  emoji: string
  count: number
  mine: boolean
  /** Everyone who reacted with this emoji. The user comes first, before agents. */
  actors: MessageReaction['actors']
}
export interface MessageReactions {
  chipsFor: (turnId: string) => readonly ReactionChip[]
  toggle: (turnId: string, emoji: string) => Promise<void>
}
const isUser = ({ kind }: MessageReaction['actors'][number]) => kind === 'user'

export function useMessageReactions(sessionKey: () => string | null | undefined): MessageReactions {
  const { state } = useVelmora()
  const session = computed(() => state.aiSessions[sessionKey() ?? ''])
  const chips = computed(() => {
    const byTurn = new Map<string, ReactionChip[]>()
    for (const { actors, emoji, turnId } of session.value?.messageReactions ?? []) {
      const mine = actors.some(isUser)
      const ordered = mine ? [...actors.filter(isUser), ...actors.filter(actor => !isUser(actor))] : actors
      const chip = { emoji, count: actors.length, mine, actors: ordered }
      byTurn.set(turnId, [...(byTurn.get(turnId) ?? []), chip])
    }
    return byTurn
  })
  const chipsFor = (turnId: string) => chips.value.get(turnId) ?? []
  return {
    chipsFor,
    async toggle(turnId, emoji) {
      const threadId = session.value?.threadId
      if (!threadId) return
      const active = !chipsFor(turnId).some(chip => chip.emoji === emoji && chip.mine)
      if (active) recordEmojiUse(emoji)
      // If this fails, the reactions stay as they are.
      await invokeBackend('react_to_message_turn', { threadId, turnId, emoji, active }).catch(() => {})
    },
  }
}
