import type { ForgeFields } from '@shared/forge-refs.ts'
import { isDefaultForgeRef, resolveForgeRef } from '@shared/forge-refs.ts'
import type { ForgeAvailability } from '@shared/pull-requests/availability.ts'
import { computed, type ComputedRef, watch } from 'vue'
import { useSharedNow } from '@/components/Common/Time/useSharedNow.ts'
import { buildForgeAccessNotice, type ForgeAccessNotice } from '@/model/forges/access-notice.ts'
import { formatPullRequestSubject, wordsOfForge } from '@/model/pull-requests/formatters.ts'
import { useForges } from '@/store/forges/forges-area.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** Message that explains why a pull request can't be read, and what to do; null if there is nothing to explain. */
export function usePullRequestAvailabilityCopy(source: {
  availability: () => ForgeAvailability | null
  binding: () => { projectId: string; repoFullName: string; number: number } | null
  hasData: () => boolean
  origin: () => ForgeFields
}): ComputedRef<ForgeAccessNotice | null> {
  const { availability, binding, hasData, origin } = source
  const { state } = useVelmora()
  const now = useSharedNow()
  // Ask whether an access token is stored. The message differs between a missing and a rejected token.
  watch(
    () => availability()?.kind === 'unauthorized' && isDefaultForgeRef(origin()),
    isAsked => isAsked && void useForges().loadGitHubAuthStatus(),
    { immediate: true },
  )
  return computed(() => {
    const github = state.git.clonePicker.githubAuthStatus
    return buildForgeAccessNotice({
      availability: availability(),
      signedOut: isDefaultForgeRef(origin()) && github?.authenticated === false,
      hasData: hasData(),
      subject: formatPullRequestSubject(wordsOfForge(origin()), binding()),
      origin: resolveForgeRef(origin()),
      githubClientId: github?.clientId ?? null,
      nowMs: now.value,
    })
  })
}
