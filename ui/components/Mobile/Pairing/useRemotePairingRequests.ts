/*
 * Queues the pairing requests that the backend reports and offers the first one for an answer.
 * `tick` updates the clock and rejects what has expired, while `answer` sends the decision and
 * removes the request. The timer runs only while something is queued. In a remote control client
 * nothing is subscribed, so the queue stays empty there.
 */
import { useIntervalFn } from '@vueuse/core'
import { computed, type ComputedRef, onScopeDispose, type Ref, ref, watchEffect } from 'vue'
import type { PairingRequest } from '@shared/contract/mobile.ts'
import { invokeBackend, isRemoteControlClient, subscribeBackendEvent } from '@/platform/backend-bridge.ts'
import { usePairingState } from '@/store/mobile/pairing-state.ts'
import { formatCountdown } from './countdown.ts'

/** Queue of pairing requests. A request that isn't answered in time is rejected. */
export function useRemotePairingRequests(): {
  current: ComputedRef<PairingRequest | null>
  busy: ComputedRef<boolean>
  countdown: ComputedRef<string>
  error: Ref<string | null>
  respond: (approve: boolean) => Promise<void>
} {
  const queue = ref<PairingRequest[]>([])
  const now = ref(Date.now())
  const error = ref<string | null>(null)
  // Ids whose answer is on its way. Without it, `tick` would reject an expired request again every
  // 250 ms until the backend has replied.
  const answering = ref(new Set<string>())
  // Expiry by id. A request that is reported twice is queued once, even if it was answered in
  // between.
  const seen = new Map<string, number>()
  let isDisposed = false
  const current = computed(() => queue.value[0] ?? null)
  const drop = ({ requestId }: PairingRequest) => {
    queue.value = queue.value.filter(request => request.requestId !== requestId)
  }

  async function answer(request: PairingRequest, isWanted: boolean): Promise<void> {
    const { expiresAtMs, requestId } = request
    if (answering.value.has(requestId)) return
    // An approval that comes at or after the expiry is sent as a rejection.
    const approve = isWanted && Date.now() < expiresAtMs
    answering.value.add(requestId)
    error.value = null
    // A rejected request makes room for the next one at once. An approved one stays until the
    // backend has accepted it, so that a failure can be shown and the answer repeated.
    if (!approve) drop(request)
    try {
      await invokeBackend('respond_pairing_request', { requestId, approve })
      if (!isDisposed) drop(request)
    } catch {
      // If a rejection doesn't arrive, show no error. The request expires anyway.
      if (approve && !isDisposed && current.value?.requestId === requestId)
        error.value = 'Could not respond to pairing request.'
    }
    answering.value.delete(requestId)
    // Catches a request that expired while its approval was on its way, since `answer` ignored it
    // until now.
    if (!isDisposed) tick()
  }
  function tick(): void {
    now.value = Date.now()
    // `drop` replaces the array instead of changing it, so the loop still reaches every request.
    for (const request of queue.value) if (request.expiresAtMs <= now.value) void answer(request, false)
    for (const [id, until] of seen) if (until <= now.value) seen.delete(id)
  }

  if (!isRemoteControlClient()) {
    const subscription = subscribeBackendEvent('remote-pairing:request', request => {
      const { expiresAtMs, requestId } = request
      // An expiry that isn't finite would never be reached, and the request would stay in the
      // queue.
      if (isDisposed || seen.has(requestId) || !Number.isFinite(expiresAtMs)) return
      seen.set(requestId, expiresAtMs)
      queue.value.push(request)
      // Rejects a request that arrives too late, and updates the clock, which stood still while
      // the queue was empty.
      tick()
    })
    const { pause, resume } = useIntervalFn(tick, 250, { immediate: false })
    const state = usePairingState()
    watchEffect(() => {
      state.isAsked = current.value !== null
      if (current.value) resume()
      else pause()
    })
    onScopeDispose(() => {
      // Set first, so that answers arriving later no longer touch the queue or the error.
      isDisposed = true
      state.isAsked = false
      void subscription.then(stop => stop())
      // What is still open is rejected, except for requests whose answer is already on its way.
      for (const request of queue.value) void answer(request, false)
    })
  }
  return {
    current,
    busy: computed(() => !!current.value && answering.value.has(current.value.requestId)),
    countdown: computed(() => (current.value ? formatCountdown(current.value.expiresAtMs, now.value) : '')),
    error,
    async respond(approve) {
      if (current.value) await answer(current.value, approve)
    },
  }
}
