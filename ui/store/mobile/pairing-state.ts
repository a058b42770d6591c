import { readonly, type Ref, ref, shallowReactive } from 'vue'
import type { PairingRedemption } from '@shared/contract/mobile.ts'

const pairing = shallowReactive({
  /** The device that came last with a link. */
  paired: null as PairingRedemption | null,
  /** One has come while a link was shown. */
  hasPaired: false,
  /** Somebody waits to be let in. */
  isAsked: false,
})
export const usePairingState = (): typeof pairing => pairing

const isOpen = ref(false)
/** The dialog "Pair a phone", of which there is one for the whole page. */
export const usePairPhoneModal = (): {
  isOpen: Readonly<Ref<boolean>>
  show: () => void
  close: () => void
} => ({
  isOpen: readonly(isOpen),
  show: () => void (isOpen.value = true),
  close: () => void (isOpen.value = false),
})
