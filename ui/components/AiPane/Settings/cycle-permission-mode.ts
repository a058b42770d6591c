import {
  isAutoAcceptPermissionMode,
  nextPermissionMode,
  permissionModeName,
  permissionModeOptions,
} from '@/model/ai/models/permission-modes.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'

/** The next level for a key, which says where it has led: in a narrow pane no word stands there. */
export function cyclePermissionMode(
  ...[configOptions, current]: Parameters<typeof nextPermissionMode>
): string | null | undefined {
  const next = nextPermissionMode(configOptions, current)
  if (next === undefined) return undefined
  const options = permissionModeOptions(configOptions)
  const asksNothing = isAutoAcceptPermissionMode(options.find(({ value }) => value === next))
  useToastQueue().add({
    id: 'permission-mode',
    title: `Permissions: ${next === null ? 'Agent default' : permissionModeName(next, options)}`,
    description: asksNothing ? 'The agent no longer asks before it acts.' : undefined,
    color: asksNothing ? 'warning' : 'neutral',
  })
  return next
}
