import { type Ref, ref } from 'vue'
import { useForges } from '@/store/forges/forges-area.ts'
import { useAccountAddFlow } from './account-add-flow.ts'

/** Starts a GitHub sign-in from a step of the flow. It is cancelled when the step ends. */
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
      // GitHub's page is opened later, after the person has seen the code.
      const hasStarted = await startGitHubDeviceFlow({ openVerificationPage: false }).catch(() => false)
      if (isEnded) return false
      // Reset this before the step changes. The cleanup above would otherwise cancel the sign-in that has just begun.
      starting.value = false
      if (hasStarted) onStarted?.()
      else error.value = 'Sign-in did not finish.'
      return false
    },
  }
}
