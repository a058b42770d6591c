/*
 * Builds the commands that a thread offers in its prompt as a computed list, which follows the
 * running turn, the mode and the mode's lock. Clear and Stop depend on the same turn in opposite
 * ways, so one of them is available at a time. While the mode is locked, the entries that switch
 * it are left out altogether.
 */
import type { AiMode } from '@shared/ai-modes.ts'
import { computed, type ComputedRef, type Ref } from 'vue'
import { clearConversation } from '@/store/ai/prompts/clear-conversation.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import type { ComposerCommand } from './useComposerSlashCommands.ts'

export function useThreadSlashCommands(options: {
  sessionKey: () => string
  isTurnRunning: () => boolean
  mode: Ref<AiMode>
  isModeLocked: () => boolean
  stop: () => void
  clearEditor: () => void
}): ComputedRef<ComposerCommand[]> {
  const store = useVelmora()
  // Called while the list is computed, so reading the mode here makes isActive follow each later
  // switch.
  const switchTo = (name: string, to: AiMode, icon: string): ComposerCommand => ({
    name,
    description: `Switch to ${to} mode`,
    icon,
    heading: '',
    isActive: options.mode.value === to,
    run: () => (options.mode.value = to),
  })
  return computed(() => [
    { name: 'Goal', description: 'Start a goal', icon: 'i-lucide-target', text: '/goal ' },
    {
      name: 'Clear',
      description: 'Clear the conversation history',
      icon: 'i-lucide-trash-2',
      isAvailable: !options.isTurnRunning(),
      async run() {
        // What is written in the editor stays unless clearConversation reports success.
        if (await clearConversation(store, options.sessionKey())) options.clearEditor()
      },
    },
    {
      name: 'Stop',
      description: 'Stop the current AI run',
      icon: 'i-lucide-square',
      isAvailable: options.isTurnRunning(),
      run: options.stop,
    },
    ...(options.isModeLocked()
      ? []
      : [
          switchTo('Agent mode', 'agent', 'i-lucide-bot'),
          switchTo('Plan mode', 'plan', 'i-lucide-file-text'),
        ]),
  ])
}
