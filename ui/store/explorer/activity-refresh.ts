import type { EventName, EventPayload } from '@shared/contract/index.ts'
import { useEventListener, useTimeoutFn } from '@vueuse/core'
import { onScopeDispose, watch } from 'vue'
import { subscribeBackendEvent } from '@/platform/backend-bridge.ts'
import type { ActivitySlice } from './activity-slice.ts'

/** Delay before the activity list is reloaded. Opening a project starts or ends many things at once, so they share one reload. */
const PAUSE_MS = 250

export function useActivityRefresh(
  isSeen: () => boolean,
  { refreshActivity, isUnknownActivityKey }: Pick<ActivitySlice, 'refreshActivity' | 'isUnknownActivityKey'>,
): void {
  const refreshNow = () => {
    if (isSeen()) void refreshActivity()
  }
  const pause = useTimeoutFn(refreshNow, PAUSE_MS, { immediate: false })
  const refreshSoon = () => {
    if (isSeen()) pause.start()
  }
  function on<N extends EventName>(event: N, handle: (payload: EventPayload<N>) => void): void {
    const subscribed = subscribeBackendEvent(event, handle)
    onScopeDispose(() => void subscribed.then(unsubscribe => unsubscribe()))
  }

  watch(isSeen, refreshNow, { immediate: true })
  useEventListener('focus', refreshNow)
  on('session:registered', refreshSoon)
  on('session:exit', refreshSoon)
  on('session:command-exit', ({ success }) => success || refreshSoon())
  on('automation:execution:started', refreshSoon)
  on('automation:execution:finished', refreshSoon)
  // The status of listed items is updated separately. Only items that aren't listed yet need a reload.
  on('pane-status:changed', ({ status: { key, source } }) => {
    if (source !== 'task' && isUnknownActivityKey(key)) refreshSoon()
  })
  on('ai-thread-summary:changed', ({ summary: { threadId, busy } }) => {
    if (busy === isUnknownActivityKey(`ai:${threadId}`)) refreshSoon()
  })
}
