import { nextTick, type ShallowRef, shallowRef } from 'vue'
import type { ChecklistStepId } from '@/model/onboarding/checklist.ts'
import { useToastQueue } from '@/platform/backend-bridge.ts'
import { useExplorerPaneLayout } from '@/store/explorer/explorer-pane-layout.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { spotlightSteps } from './spotlight-steps.ts'

export interface ActiveSpotlight {
  stepId: ChecklistStepId
  target: HTMLElement
  title: string
}
export interface OnboardingSpotlight {
  active: Readonly<ShallowRef<ActiveSpotlight | null>>
  showMe: (stepId: ChecklistStepId) => Promise<void>
  close: () => void
}

const WAIT_MS = 1000
/** Steps whose target is in the explorer. If it is collapsed, it must be expanded first. */
const IN_EXPLORER: readonly ChecklistStepId[] = ['runScript', 'commit']
const FOCUSABLE = 'button, a[href], input, [tabindex]'

function isSpotlightTargetVisible(element: Element): boolean {
  const isAway = element.closest('[inert], [aria-hidden="true"], [hidden], :disabled') !== null
  return !isAway && element.checkVisibility({ visibilityProperty: true })
}
const nextFrame = () => new Promise(resolve => requestAnimationFrame(resolve))

const active = shallowRef<ActiveSpotlight | null>(null)
/** Increases with each request. Only the latest one may highlight something. */
let generation = 0

function close(): void {
  generation++
  const target = active.value?.target
  active.value = null
  if (!target?.isConnected) return
  // Rows in a dialog's list can't have the focus. Focus the field that controls the list.
  const field = target.matches(FOCUSABLE)
    ? null
    : target.closest('[role="dialog"]')?.querySelector<HTMLElement>('input')
  const focusTarget =
    field ?? target.closest<HTMLElement>(FOCUSABLE) ?? target.querySelector<HTMLElement>(FOCUSABLE)
  focusTarget?.focus({ preventScroll: true })
}

export function useOnboardingSpotlight(): OnboardingSpotlight {
  const store = useVelmora()
  return {
    active,
    close,
    async showMe(stepId) {
      close()
      const own = generation
      const { prepare, target, title } = spotlightSteps[stepId]
      await prepare?.(store)
      if (own !== generation || !target) return
      if (IN_EXPLORER.includes(stepId)) useExplorerPaneLayout().revealFloatingExplorer()
      const until = Date.now() + WAIT_MS
      while (Date.now() < until) {
        await nextTick()
        await nextFrame()
        if (own !== generation) return
        const selector = target(store)
        const found = selector
          ? [...document.querySelectorAll<HTMLElement>(selector)].find(isSpotlightTargetVisible)
          : null
        if (!found) continue
        found.scrollIntoView({ block: 'nearest', inline: 'nearest' })
        active.value = { stepId, target: found, title: title(store) }
        return
      }
      const lacksOnlyScript = stepId === 'runScript' && store.state.data.projects.length > 0
      useToastQueue().add({ title: lacksOnlyScript ? 'Add a script first' : 'Open a project first' })
    },
  }
}
