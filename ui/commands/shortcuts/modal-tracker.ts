import { computed, type ComputedRef, type MaybeRefOrGetter, onScopeDispose, ref, toValue, watch } from 'vue'
import { isDoneByItself } from '@/platform/hand.ts'

interface ModalOptions {
  /** False for overlays that don't take over the page, such as hover cards. */
  blocksShortcuts?: boolean
  /** True for dialogs over which not even the command palette may open, such as a guided setup. */
  staysInFront?: boolean
}

const openCount = ref(0)
const blockingCount = ref(0)
const frontCount = ref(0)

/** Counts an open dialog until the returned function is called. */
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
/** Counts a dialog while `isOpen`; without arguments only reads the counts. */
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

/** Dialogs of the UI library aren't counted, but have an overlay element. */
export const isKitDialogOpen = (): boolean =>
  document.querySelector('[data-slot="overlay"][data-state="open"]') !== null
/** Whether a dialog covers the workspace, whose shortcuts are then disabled. */
export const areShortcutsBlockedByModal = (): boolean =>
  !isDoneByItself() && (blockingCount.value > 0 || isKitDialogOpen())
/** Whether a dialog waits for an answer; menus, popovers and the overview map don't count. */
export const isQuestionInFront = (): boolean => frontCount.value > 0 || isKitDialogOpen()
