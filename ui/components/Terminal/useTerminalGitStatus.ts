import type { GitStatus } from '@shared/contract/git.ts'
import { onWatcherCleanup, shallowRef, type ShallowRef, watch } from 'vue'
import { usePaneDataVisibility } from '@/components/Common/usePaneDataVisibility.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'

const PAUSE_MS = 5_000

/** Where the checkout stands that a terminal works in, asked again and again while `wanted`. */
export function useTerminalGitStatus(
  cwd: () => string | undefined,
  wanted: () => boolean,
): ShallowRef<GitStatus | null> {
  const status = shallowRef<GitStatus | null>(null)
  const visible = usePaneDataVisibility(wanted)
  watch(
    () => (visible.value ? cwd() : null),
    folder => {
      if (folder === null) return
      if (!folder) {
        status.value = null
        return
      }
      let timer: ReturnType<typeof setTimeout>
      let over = false
      onWatcherCleanup(() => {
        over = true
        clearTimeout(timer)
      })
      // The next question waits for the answer, however long a large repository takes.
      const ask = async () => {
        const answer = await invokeBackend('get_git_status', { cwd: folder }).catch(() => null)
        if (over) return
        status.value = answer
        timer = setTimeout(ask, PAUSE_MS)
      }
      void ask()
    },
    { immediate: true },
  )
  return status
}
