import { computed, type ComputedRef, type MaybeRefOrGetter, onScopeDispose, ref, toValue, watch } from 'vue'
import { isDoneByItself } from '@/platform/hand.ts'

interface ModalOptions {
  /**
   * Whether shortcuts for the workspace are disabled meanwhile. False for elements that don't take over the page, such as hover
   * cards.
   */
  blocksShortcuts?: boolean
  /** Whether the dialog stays in front of everything, even of the command palette. For example, a guided setup does. */
  staysInFront?: boolean
}

const openCount = ref(0)
const blockingCount = ref(0)
const frontCount = ref(0)

/** Records that a dialog is open. Call the returned function when it closes. */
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
/** Records a dialog as open while `isOpen` is true. Without arguments, only returns whether dialogs are open. */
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

/** Whether a dialog of the UI library is open. These aren't recorded here, but can be found on the page. */
export const isKitDialogOpen = (): boolean =>
  document.querySelector('[data-slot="overlay"][data-state="open"]') !== null
/** Whether a dialog covers the workspace, whose shortcuts are then disabled. */
export const areShortcutsBlockedByModal = (): boolean =>
  !isDoneByItself() && (blockingCount.value > 0 || isKitDialogOpen())
/** Whether a dialog waits for an answer. Menus, popovers and the overview map don't count. */
export const isQuestionInFront = (): boolean => frontCount.value > 0 || isKitDialogOpen()
