import type { ForgeCapabilities, ForgeCapabilityKey } from '@shared/pull-requests/forge-accounts.ts'
import { computed, type ComputedRef, type MaybeRefOrGetter, toValue, watch } from 'vue'
import { canUseForgeCapability } from '@/model/forges/forge-capabilities.ts'
import { state } from '../app/state.ts'
import { hasRemoteControlPermission } from '../mobile/remote-permissions.ts'
import { getProjectForgeCapabilities } from './forge-capabilities.ts'
import { useForges } from './forges-area.ts'

export function useForgeCapabilities(projectId: MaybeRefOrGetter<string | null | undefined>): {
  snapshot: ComputedRef<ForgeCapabilities | null | undefined>
  can: (key: ForgeCapabilityKey) => boolean
} {
  const { loadForgeCapabilities } = useForges()
  const snapshot = computed(() => {
    const id = toValue(projectId)
    return id ? getProjectForgeCapabilities(state, id) : null
  })
  watch(
    () => {
      const id = toValue(projectId)
      return [id, state.data.projects.find(project => project.id === id)?.path] as const
    },
    ([id]) => id && void loadForgeCapabilities(id),
    { immediate: true },
  )
  return {
    snapshot,
    can(key) {
      // Without write permission, a paired device only gets the features for reading that all forges have. Which files were
      // viewed is then stored in the pane, not at the forge.
      const mayWrite = hasRemoteControlPermission(state.settings, 'allowGitMutations')
      const isToRead = key !== 'threads.viewedFiles' && canUseForgeCapability(undefined, key)
      return canUseForgeCapability(snapshot.value, key) && (mayWrite || isToRead)
    },
  }
}
