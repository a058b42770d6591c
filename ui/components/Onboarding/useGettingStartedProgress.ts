import { computed, type ComputedRef, ref, watch } from 'vue'
import {
  checklistProgress,
  type GettingStartedStep,
  nextChecklistStep,
} from '@/model/onboarding/getting-started.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export interface GettingStartedProgress {
  progress: ComputedRef<{ done: number; total: number }>
  next: ComputedRef<GettingStartedStep | null>
  complete: ComputedRef<boolean>
  countLabel: ComputedRef<string>
  hideChecklist: () => void
}

export function useGettingStartedProgress(): GettingStartedProgress {
  const store = useVelmora()
  const { onboarding } = store.state
  const progress = computed(() => checklistProgress(onboarding.checklistDone))
  const next = computed(() => nextChecklistStep(onboarding.checklistDone))
  return {
    progress,
    next,
    complete: computed(() => next.value === null),
    countLabel: computed(() => `${progress.value.done} of ${progress.value.total}`),
    hideChecklist() {
      store.setSidebarView('explorer')
      store.hideChecklist()
    },
  }
}

/** Number of completed steps when the card was closed. After the next step or restart, the card returns. */
const dismissedAt = ref<number | null>(null)

export function useGettingStartedCardDismissal({ progress }: Pick<GettingStartedProgress, 'progress'>): {
  cardDismissed: ComputedRef<boolean>
  dismissCard: () => void
} {
  watch(
    () => progress.value.done,
    done => {
      if (dismissedAt.value !== null && done > dismissedAt.value) dismissedAt.value = null
    },
    { immediate: true },
  )
  return {
    cardDismissed: computed(() => dismissedAt.value !== null && progress.value.done <= dismissedAt.value),
    dismissCard: () => void (dismissedAt.value = progress.value.done),
  }
}
