import { toErrorMessage } from '@shared/errors.ts'
import type { AgentRun } from '@shared/ai/thread-work.ts'
import { inject, readonly, type Ref, ref } from 'vue'
import { usePaneScope } from '@/components/Common/Panes/pane-scope.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { openRunThreadBeside, openThreadInSurface } from '@/store/ai/open-thread.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { threadSurfaceHostKey } from '../Context/transcript-keys.ts'
import { useTranscriptAuthors } from '../Context/useTranscriptAuthors.ts'

export interface AgentRunControls {
  error: Readonly<Ref<string>>
  stopping: Readonly<Ref<boolean>>
  opening: Readonly<Ref<boolean>>
  stop: () => Promise<void>
  open: () => Promise<boolean>
}

export function useAgentRunControls(
  run: () => Pick<AgentRun, 'runId' | 'threadId' | 'outcome'> | undefined,
  caller: () => { threadId: string } | null | undefined,
  { beside = false } = {},
): AgentRunControls {
  const store = useVelmora()
  const host = inject(threadSurfaceHostKey, null)
  const authors = useTranscriptAuthors()
  const scope = usePaneScope()
  const error = ref('')
  const [stopping, opening] = [ref(false), ref(false)]

  async function attempt(flag: Ref<boolean>, work: () => Promise<unknown>): Promise<boolean> {
    if (flag.value) return false
    flag.value = true
    error.value = ''
    try {
      await work()
      return true
    } catch (failure) {
      error.value = toErrorMessage(failure)
      return false
    } finally {
      flag.value = false
    }
  }
  return {
    error: readonly(error),
    stopping: readonly(stopping),
    opening: readonly(opening),
    async stop() {
      const [now, threadId] = [run(), caller()?.threadId]
      if (now && !now.outcome && threadId)
        await attempt(stopping, () => invokeBackend('stop_agent_run', { threadId, runId: now.runId }))
    },
    async open() {
      const now = run()
      if (!now) return false
      return attempt(opening, async () => {
        if (host) await host.openThread(now.threadId)
        else if (now.outcome && !beside)
          await openThreadInSurface(store, now.threadId, authors?.surface ?? 'pane')
        else {
          const source = scope && { tabId: scope.tabId, paneId: scope.paneId }
          await openRunThreadBeside(store, now.threadId, source)
        }
      })
    },
  }
}
