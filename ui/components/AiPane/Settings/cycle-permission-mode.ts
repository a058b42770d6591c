import {
  isAutoAcceptPermissionMode,
  nextPermissionMode,
  permissionModeName,
  permissionModeOptions,
} from '@/model/ai/models/permission-modes.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'

const ASKS_NOTHING = 'full-access'
/** Who meant something else by the key must still see it when they go on. Later the thread's own button says it. */
const NOTICE_MS = 60_000

/** Chooses the next level for a key, and says where it has led: in a narrow pane no word stands there. */
export function cyclePermissionMode(
  configOptions: Parameters<typeof nextPermissionMode>[0],
  current: string | null | undefined,
  choose: (mode: string | null) => void,
  /** By then they may be beside another agent. */
  thread?: string | null,
): void {
  const next = nextPermissionMode(configOptions, current)
  if (next === undefined) return
  choose(next)
  const options = permissionModeOptions(configOptions)
  const asksNothing = (mode: string | null | undefined) =>
    isAutoAcceptPermissionMode(options.find(({ value }) => value === mode))
  const toasts = useToastQueue()
  const title = `Permissions: ${next === null ? 'Default' : permissionModeName(next, options)}`
  if (asksNothing(current)) toasts.remove(ASKS_NOTHING)
  if (!asksNothing(next)) {
    toasts.add({ id: 'permission-mode', title, color: 'neutral' })
    return
  }
  toasts.remove('permission-mode')
  toasts.add({
    id: ASKS_NOTHING,
    title,
    description: `From its next turn on, the agent${thread ? ` in “${thread}”` : ''} acts without asking.`,
    color: 'warning',
    duration: NOTICE_MS,
    actions: [{ label: 'Take back', color: 'neutral', variant: 'outline', onClick: () => choose(null) }],
  })
}
