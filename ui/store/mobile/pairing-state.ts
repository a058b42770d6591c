import { readonly, type Ref, ref, shallowReactive } from 'vue'
import type { PairingRedemption } from '@shared/contract/mobile.ts'

const pairing = shallowReactive({
  /** The device paired last. */
  paired: null as PairingRedemption | null,
  /** Whether a device was paired while the link was shown. */
  hasPaired: false,
  /** Whether a device waits for approval. */
  isAsked: false,
})
export const usePairingState = (): typeof pairing => pairing

const isOpen = ref(false)
export const usePairPhoneModal = (): {
  isOpen: Readonly<Ref<boolean>>
  show: () => void
  close: () => void
} => ({
  isOpen: readonly(isOpen),
  show: () => void (isOpen.value = true),
  close: () => void (isOpen.value = false),
})
