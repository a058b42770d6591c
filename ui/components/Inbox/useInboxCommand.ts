import { matchShortcutEvent } from '@/commands/shortcuts/local-shortcuts.ts'
import { useShortcutBindings } from '@/commands/shortcuts/shortcut-labels.ts'
import { useVelmora } from '@/store/useVelmora.ts'

const INBOX_COMMANDS = [
  'inboxNext',
  'inboxPrevious',
  'inboxDone',
  'inboxSnooze',
  'inboxOpenInSpace',
  'inboxToggleChecked',
  'inboxExtendNext',
  'inboxExtendPrevious',
  'inboxCheckGroup',
  'inboxClearChecked',
  'inboxGroupBy',
  'inboxFilterProjects',
] as const
export type InboxCommand = (typeof INBOX_COMMANDS)[number]

/** Returns a function that finds the inbox command for a key. It returns null if there is none or the key was handled already. */
export function useInboxCommand(): (event: KeyboardEvent) => InboxCommand | null {
  const { inboxOpen } = useVelmora()
  const bindings = useShortcutBindings()
  return event => {
    if (event.defaultPrevented || event.isComposing || !inboxOpen.value) return null
    const found = matchShortcutEvent(event, INBOX_COMMANDS, bindings.value, { extraScopes: ['inbox'] })
    return found as InboxCommand | null
  }
}
