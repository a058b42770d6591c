import type { GitStatus } from '@shared/contract/git.ts'
import { onScopeDispose, shallowRef, type ShallowRef, watch } from 'vue'
import { usePaneDataVisibility } from '@/components/Common/Panes/usePaneDataVisibility.ts'
import { invokeBackend, subscribeBackendEvent } from '@/platform/backend-bridge.ts'

/** The backend stops reporting changes of a folder after some time. Ask for them again before that. */
const RENEW_MS = 60_000

export function useTerminalGitStatus(
  cwd: () => string | undefined,
  wanted: () => boolean,
): { git: ShallowRef<GitStatus | null>; refresh: () => Promise<void> } {
  const git = shallowRef<GitStatus | null>(null)
  const visible = usePaneDataVisibility(wanted)
  const leaseId = crypto.randomUUID()
  let asking: Promise<void> | null = null
  let isOutdated = false

  async function ask(): Promise<void> {
    do {
      isOutdated = false
      const folder = cwd()
      const answer = folder ? await invokeBackend('get_git_status', { cwd: folder }).catch(() => null) : null
      if (folder === cwd()) git.value = answer
      else isOutdated = true
    } while (isOutdated)
  }
  /** Loads the status. Requests don't overlap: a change during a request causes one more afterwards. */
  function refresh(): Promise<void> {
    isOutdated = true
    return (asking ??= ask().finally(() => {
      asking = null
      // Start again if another refresh was requested after the last request had ended.
      if (isOutdated) void refresh()
    }))
  }

  watch(
    () => (visible.value ? cwd() : undefined),
    (folder, _, onCleanup) => {
      if (!visible.value) return
      void refresh()
      if (!folder) return
      const lease = { cwd: folder, leaseId }
      const hold = () => void invokeBackend('watch_git_worktree', lease).catch(() => {})
      hold()
      const timer = setInterval(() => {
        hold()
        void refresh()
      }, RENEW_MS)
      onCleanup(() => {
        clearInterval(timer)
        invokeBackend('unwatch_git_worktree', lease).catch(() => {})
      })
    },
    { immediate: true },
  )
  const subscription = subscribeBackendEvent('git:worktree-changed', change => {
    if (visible.value && change.cwd === cwd()) void refresh()
  })
  onScopeDispose(() => void subscription.then(remove => remove()))
  return { git, refresh }
}
