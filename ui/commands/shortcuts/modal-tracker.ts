import { computed, type ComputedRef, type MaybeRefOrGetter, onScopeDispose, ref, toValue, watch } from 'vue'
import { isDoneByItself } from '@/platform/hand.ts'

interface ModalOptions {
  /** False for what lies over the page without taking it over, such as a hover card. */
  blocksShortcuts?: boolean
  /** It leads through something first: not even the command palette opens over it. */
  staysInFront?: boolean
}

const openCount = ref(0)
const blockingCount = ref(0)
const frontCount = ref(0)

/** Counts one more until the answer is called. */
export function incrementModalOpenCount(options: ModalOptions = {}): () => void {
  const { blocksShortcuts = true, staysInFront = false } = options
  let counts = true
  const add = (by: 1 | -1) => {
    openCount.value += by
    if (blocksShortcuts) blockingCount.value += by
    if (staysInFront) frontCount.value += by
  }
  add(1)
  return () => {
    if (counts) add(-1)
    counts = false
  }
}

export interface ModalOpenTracker {
  isModalOpen: ComputedRef<boolean>
  modalOpenCount: ComputedRef<number>
  increment: typeof incrementModalOpenCount
}
/** Counts what is open among the dialogs of the page while it is, or only reads how many there are. */
export function useModalOpenTracker(
  isOpen?: MaybeRefOrGetter<boolean>,
  options?: ModalOptions,
): ModalOpenTracker {
  if (isOpen !== undefined) {
    let release: (() => void) | null = null
    const follow = (open: boolean) => {
      if (open) release ??= incrementModalOpenCount(options)
      else {
        release?.()
        release = null
      }
    }
    watch(() => toValue(isOpen), follow, { immediate: true })
    onScopeDispose(() => follow(false))
  }
  return {
    isModalOpen: computed(() => openCount.value > 0),
    modalOpenCount: computed(() => openCount.value),
    increment: incrementModalOpenCount,
  }
}

/** The kit's own dialogs aren't counted: their backdrop tells of them. */
export const isKitDialogOpen = (): boolean =>
  document.querySelector('[data-slot="overlay"][data-state="open"]') !== null
/** Whether a dialog covers the workspace, whose commands must then rest: a key pressed there is meant for the dialog. */
export const areShortcutsBlockedByModal = (): boolean =>
  !isDoneByItself() && (blockingCount.value > 0 || isKitDialogOpen())
/** Whether something waits for an answer, as menus, popovers and the overview map don't. */
export const isQuestionInFront = (): boolean => frontCount.value > 0 || isKitDialogOpen()
