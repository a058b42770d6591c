/*
 * Offers a menu entry that sends a pane's selection to an AI prompt. The list is empty for a pane
 * without a context provider, and the entry is disabled while nothing is selected.
 */
import type { DropdownMenuItem } from '@nuxt/ui'
import { computed, type ComputedRef } from 'vue'
import { useShortcutKbds } from '@/commands/shortcuts/shortcut-labels.ts'
import { useContextProviders } from '@/store/workspace/routing/context-providers.ts'
import { useContextRouting } from '@/store/workspace/routing/context-routing.ts'

export function useSendSelectionMenuItems(paneId: () => string): ComputedRef<DropdownMenuItem[]> {
  const providers = useContextProviders()
  const routing = useContextRouting()
  const kbdsOf = useShortcutKbds()
  return computed(() => {
    const source = providers.get(paneId())
    if (!source) return []
    return [
      {
        label: 'Send selection to AI prompt',
        icon: 'i-lucide-text-select',
        kbds: kbdsOf('sendSelectionToAiPrompt'),
        disabled: !source.selection.value,
        // The pane id is read again when the entry is chosen.
        onSelect: () => void routing.captureAndRoute(paneId()),
      },
    ]
  })
}
