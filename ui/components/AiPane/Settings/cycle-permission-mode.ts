import { formatShortcutLabel, useShortcutBindings } from '@/commands/shortcuts/shortcut-labels.ts'
import {
  isAutoAcceptPermissionMode,
  nextPermissionMode,
  permissionModeName,
  permissionModeOptions,
} from '@/model/ai/models/permission-modes.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'

const ASKS = 'permission-mode'
const ASKS_NOTHING = 'full-access'
/** The next level for a key, which says where it has led: in a narrow pane no word stands there. */
export function cyclePermissionMode(
  ...[configOptions, current]: Parameters<typeof nextPermissionMode>
): string | null | undefined {
  const next = nextPermissionMode(configOptions, current)
  if (next === undefined) return undefined
  const options = permissionModeOptions(configOptions)
  const asksNothing = isAutoAcceptPermissionMode(options.find(({ value }) => value === next))
  const toasts = useToastQueue()
  const title = `Permissions: ${next === null ? 'Agent default' : permissionModeName(next, options)}`
  // Who meant something else by the key must still see it when they go on.
  if (asksNothing) {
    const keys = formatShortcutLabel(useShortcutBindings().value.cycleAiPermissionMode)
    const description = `From its next turn on, the agent acts without asking. ${keys} takes that back.`
    toasts.remove(ASKS)
    toasts.add({ id: ASKS_NOTHING, title, description, color: 'warning', duration: 0 })
  } else {
    toasts.remove(ASKS_NOTHING)
    toasts.add({ id: ASKS, title, color: 'neutral' })
  }
  return next
}
