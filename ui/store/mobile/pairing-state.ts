/*
 * Holds the pairing state and the open state of the pairing dialog, shared by all callers.
 */
import { readonly, type Ref, ref, shallowReactive } from 'vue'
import type { PairingRedemption } from '@shared/contract/mobile.ts'

/**
 * Shallow: replace `paired` as a whole, because changes inside it trigger no updates.
 */
const pairing = shallowReactive({
  paired: null as PairingRedemption | null,
  hasPaired: false,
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
