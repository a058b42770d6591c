/*
 * Runs the first-run setup as one state that all callers share. A watcher on readiness or a call
 * of `startSetup` opens it with fresh values, `goTo` and `move` change the step, and `skipSetup`
 * or `finish` closes it. At the start, the ids of the existing projects are remembered; a project
 * outside that set counts as new, both for the summary and for what `finish` opens.
 */
import { computed, type ComputedRef, effectScope, reactive, shallowRef, watch } from 'vue'
import type { Project } from '@shared/contract/workspace.ts'
import {
  emptySetupSummary,
  FIRST_RUN_SETUP_STEPS,
  type SetupStep,
  type SetupSummary,
  shouldStartFirstRunSetup,
} from '@/model/onboarding/first-run-setup.ts'
import { isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { getDesktopWindowBridge } from '@/settings/window-controls.ts'
import { useLayoutMode } from '../app/layout-mode.ts'
import { useVelmora } from '../useVelmora.ts'

export interface OnboardingWizard {
  /** Whether the first-run setup is open. It covers the whole window. */
  setupActive: ComputedRef<boolean>
  readonly flow: {
    step: SetupStep
    /** A screen that is opened from the current step. */
    subView: 'clone' | 'forge' | 'remote' | null
    summary: SetupSummary
    /** Steps that the person has left with "next". */
    completedSteps: SetupStep[]
  }
  firstProject: ComputedRef<Project | null>
  startSetup: () => void
  goTo: (step: SetupStep) => void
  next: () => void
  back: () => void
  skipSetup: () => void
  finish: () => void
}

function create(): OnboardingWizard {
  const store = useVelmora()
  const { state } = store
  const { isMobile } = useLayoutMode()
  // Has to be replaced as a whole, because a shallow ref doesn't notice ids that are added to the
  // set.
  const known = shallowRef<ReadonlySet<string>>(new Set())
  const flow: OnboardingWizard['flow'] = reactive({
    step: 'welcome',
    subView: null,
    summary: emptySetupSummary(),
    completedSteps: [],
  })
  const own = reactive({ open: false })
  const firstProject = computed(() => state.data.projects.find(({ id }) => !known.value.has(id)) ?? null)

  watch(
    () => state.data.projects,
    projects => {
      if (!own.open) return
      const counted = flow.summary.projects
      // Projects are only added here, so one that is removed again during the setup stays in the
      // summary.
      for (const { id, name } of projects)
        if (!known.value.has(id) && !counted.some(mark => mark.id === id)) counted.push({ id, name })
    },
  )

  function startSetup(): void {
    if (!state.ready || isMobile.value || isRemoteControlClient()) return
    if (state.settingsOpen) void store.closeSettings()
    // With projects a and b at this point, adding c makes c the `firstProject`.
    known.value = new Set(state.data.projects.map(({ id }) => id))
    // Changes the existing object, because callers hold a reference to `flow`.
    Object.assign(flow, {
      step: 'welcome',
      subView: null,
      summary: emptySetupSummary(),
      completedSteps: [],
    })
    own.open = true
  }
  function goTo(step: SetupStep): void {
    Object.assign(flow, { step, subView: null })
  }
  function move(by: 1 | -1): void {
    // An index outside the list gives undefined, and the step stays: from index 0, going back
    // reads element -1.
    const step = FIRST_RUN_SETUP_STEPS[FIRST_RUN_SETUP_STEPS.indexOf(flow.step) + by]
    if (step) goTo(step)
  }
  function skipSetup(): void {
    store.completeSetup()
    own.open = false
  }
  // `immediate` covers a state that is ready before the wizard is first used; `sync` decides
  // within the change itself, before a queued render.
  watch(
    () => state.ready,
    isReady => {
      const { onboardingSetupDone, onboardingTutorialSeen } = state.settings
      if (!isReady) own.open = false
      else if (
        // The setup doesn't open while the window is hidden, because nobody would see it.
        getDesktopWindowBridge()?.frame.isShown !== false &&
        shouldStartFirstRunSetup({
          isReady,
          isMobile: isMobile.value,
          isDone: onboardingSetupDone || onboardingTutorialSeen,
          hasProjects: state.data.projects.length > 0,
        })
      )
        startSetup()
    },
    { immediate: true, flush: 'sync' },
  )

  return {
    setupActive: computed(() => own.open && state.ready && !isMobile.value),
    flow,
    firstProject,
    startSetup,
    goTo,
    next() {
      const { completedSteps, step } = flow
      if (step === 'ready') return
      // Going back and on again must not record a step twice.
      if (step !== 'welcome' && !completedSteps.includes(step)) completedSteps.push(step)
      move(1)
    },
    back: () => move(-1),
    skipSetup,
    // Without a new project, this only closes the setup. With several, the first in list order is
    // opened.
    finish() {
      const project = firstProject.value
      skipSetup()
      if (project) store.openSpace(project.id)
    },
  }
}

let shared: OnboardingWizard | undefined
export function useOnboardingWizard(): OnboardingWizard {
  // The detached scope keeps the watchers running after the component that made the first call is
  // unmounted.
  return (shared ??= effectScope(true).run(create)!)
}
