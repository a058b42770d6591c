import {
  isAutoAcceptPermissionMode,
  nextPermissionMode,
  permissionModeName,
  permissionModeOptions,
} from '@/model/ai/models/permission-modes.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'

const ASKS_NOTHING = 'full-access'
/** The notice stays long enough to notice a shortcut that was pressed by mistake. */
const NOTICE_MS = 60_000

/** Switches to the next permission level and shows a notice, as the button has no label in narrow panes. */
export function cyclePermissionMode(
  configOptions: Parameters<typeof nextPermissionMode>[0],
  current: string | null | undefined,
  choose: (mode: string | null) => void,
  /** Title of the thread. The notice names it, as the person may be in another thread by then. */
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
