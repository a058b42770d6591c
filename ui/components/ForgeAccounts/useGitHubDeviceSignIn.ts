import { type Ref, ref } from 'vue'
import { useForges } from '@/store/forges/forges-area.ts'
import { useAccountAddFlow } from './account-add-flow.ts'

/** Begins a sign-in to GitHub from a step of the flow; it goes with the step. */
export function useGitHubDeviceSignIn(onStarted?: () => void): {
  starting: Ref<boolean>
  error: Ref<string | null>
  start: () => Promise<false>
} {
  const flow = useAccountAddFlow()
  const { cancelGitHubDeviceFlowPoll, startGitHubDeviceFlow } = useForges()
  const starting = ref(false)
  const error = ref<string | null>(null)
  let isEnded = false
  flow.onCleanup(() => {
    isEnded = true
    if (starting.value) cancelGitHubDeviceFlowPoll()
  })
  return {
    starting,
    error,
    async start() {
      if (isEnded || starting.value) return false
      starting.value = true
      error.value = null
      // The page is opened when its code was seen.
      const hasStarted = await startGitHubDeviceFlow({ openVerificationPage: false }).catch(() => false)
      if (isEnded) return false
      // The next step must not cancel what has just begun.
      starting.value = false
      if (hasStarted) onStarted?.()
      else error.value = 'Sign-in did not finish.'
      return false
    },
  }
}
