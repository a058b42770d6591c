/*
 * Keeps a pairing link with its countdown available while the page is visible and no device has
 * been paired. `tick` drops an expired link and requests the next one; it is run by a timer, by
 * the end of a link and by the page becoming active. A redemption is stored in the shared pairing
 * state, which stops further requests until `pairAnother` clears it.
 */
import { useDocumentVisibility, useIntervalFn } from '@vueuse/core'
import { computed, type ComputedRef, onScopeDispose, type Ref, ref, watch } from 'vue'
import type { PairingLink, PairingRedemption } from '@shared/contract/mobile.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { RemoteClient } from '@shared/remote-control/handshake.ts'
import { invokeBackend, subscribeBackendEvent, useToastQueue } from '@/platform/backend-bridge.ts'
import { usePairingState } from '@/store/mobile/pairing-state.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { formatCountdown } from './countdown.ts'

/**
 * If one part is empty, the other stands alone, without " on ".
 */
export const describeRemoteClient = ({ browser, os }: RemoteClient): string =>
  [browser, os].filter(Boolean).join(' on ')

/** Link that pairs one device. While it is visible, an expired one is replaced. */
export function useRemotePairingLink(): {
  link: Ref<PairingLink | null>
  error: Ref<string | null>
  loading: Ref<boolean>
  countdown: ComputedRef<string>
  refresh: () => Promise<false>
  paired: ComputedRef<PairingRedemption | null>
  pairAnother: () => Promise<false>
} {
  const { openSettingsAt } = useVelmora()
  const pairing = usePairingState()
  const link = ref<PairingLink | null>(null)
  const error = ref<string | null>(null)
  const loading = ref(false)
  const now = ref(Date.now())
  /** Increases with each request, so that older answers are dropped. */
  let generation = 0
  const visibility = useDocumentVisibility()
  const active = computed(() => visibility.value === 'visible' && pairing.paired === null)

  async function refresh(): Promise<false> {
    if (!active.value || loading.value) return false
    const own = ++generation
    loading.value = true
    error.value = null
    link.value = null
    try {
      const fresh = await invokeBackend('create_remote_pairing_link')
      if (own === generation) link.value = fresh
    } catch (failure) {
      if (own === generation) error.value = toErrorMessage(failure)
    }
    // An outdated request must leave `loading` alone, because it may belong to a newer one by now.
    if (own !== generation) return false
    now.value = Date.now()
    loading.value = false
    return false
  }
  function cancel(): void {
    generation++
    loading.value = false
  }
  function tick(): void {
    now.value = Date.now()
    if (link.value && link.value.expiresAtMs <= now.value) link.value = null
    // After an error nothing is requested automatically, or a failing backend would be asked every
    // second. A call of `refresh` tries again.
    if (active.value && !link.value && !error.value) void refresh()
  }
  // Has to come before the watcher, since an earlier pairing would keep `active` false.
  pairing.paired = null
  watch(
    active,
    isActive => {
      // Also resets `loading`, without which `refresh` would return at once because of the request
      // just abandoned.
      cancel()
      if (isActive) tick()
    },
    { immediate: true, flush: 'sync' },
  )
  useIntervalFn(tick, 1000)

  const ended = subscribeBackendEvent('remote-pairing:link-ended', () => {
    link.value = null
    // Requests the replacement now instead of at the next second.
    tick()
  })
  const subscription = subscribeBackendEvent('remote-pairing:redeemed', redemption => {
    // A redemption that is already known, judged by its time, causes no second toast.
    if (redemption.atMs === pairing.paired?.atMs) return
    cancel()
    link.value = null
    error.value = null
    Object.assign(pairing, { hasPaired: true, paired: redemption })
    useToastQueue().add({
      title: 'Phone connected to Orvo',
      description: describeRemoteClient(redemption.client),
      color: 'success',
      duration: 5000,
      onClick: () => void openSettingsAt('remote-control.permissions'),
    })
  })
  onScopeDispose(() => {
    cancel()
    // Subscribing is asynchronous, so this also unsubscribes if the scope ends before the
    // subscription is there.
    for (const one of [subscription, ended]) void one.then(stop => stop())
    // Revoke the link when it is no longer shown.
    void invokeBackend('cancel_remote_pairing_link').catch(() => {})
  })
  return {
    link,
    error,
    loading,
    countdown: computed(() => (link.value ? formatCountdown(link.value.expiresAtMs, now.value) : '')),
    refresh,
    paired: computed(() => pairing.paired),
    async pairAnother() {
      // The watcher reacts synchronously, so `tick` may already have started a request here. The
      // call below then finds `loading` set and does nothing.
      pairing.paired = null
      return refresh()
    },
  }
}
