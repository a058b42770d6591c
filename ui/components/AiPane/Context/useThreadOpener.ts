import { inject } from 'vue'
import { openRequest } from '@/commands/shortcuts/way-to-request.ts'
import { openThreadInSurface } from '@/store/ai/open-thread.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { threadSurfaceHostKey } from './transcript-keys.ts'
import { useTranscriptAuthors } from './useTranscriptAuthors.ts'

const SURFACE = 'data-ai-thread-surface'

/**
 * Opens a thread in the same kind of place as the link to it, such as a pane or the rail. With `answer`, goes to the thread's
 * pending question.
 */
export function useThreadOpener(): {
  open: (threadId: string, event?: Event, answer?: boolean, surface?: string) => Promise<void>
} {
  const store = useVelmora()
  const host = inject(threadSurfaceHostKey, null)
  const authors = useTranscriptAuthors()
  return {
    async open(threadId, event, answer = false, surface) {
      if (host) {
        await host.openThread(threadId, { answer })
        return
      }
      const around = event?.target instanceof Element ? event.target.closest(`[${SURFACE}]`) : null
      const place = surface ?? authors?.surface ?? around?.getAttribute(SURFACE) ?? 'pane'
      await (answer ? openRequest : openThreadInSurface)(store, threadId, place)
    },
  }
}
