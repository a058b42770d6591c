import { computed, type ComputedRef, onScopeDispose, type Ref, ref, watch } from 'vue'
import { baseAgentId } from '@shared/agent-ids.ts'
import type { AgentDetection, AgentInfo } from '@shared/contract/agents.ts'
import { findAgent, isAgentAvailable } from '@/model/agents/agents.ts'
import { enableAgent, listRegistryOffers } from '@/model/agents/runtime-rows.ts'
import { orderSetupAgents, suggestDetectedAgents } from '@/model/onboarding/setup-agents.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { useOnboardingWizard } from '@/store/onboarding/onboarding-wizard.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export interface SetupAgents {
  shown: ComputedRef<AgentInfo[]>
  hasMore: ComputedRef<boolean>
  detections: Ref<AgentDetection[]>
  detecting: Ref<boolean>
  detectionFailed: Ref<boolean>
  refreshing: Ref<boolean>
  refreshFailed: Ref<boolean>
  isEnabled: (id: string) => boolean
  setEnabled: (id: string, enabled: boolean) => void
  selectDefault: (id: string) => void
  detect: () => Promise<void>
  refresh: () => Promise<void>
}

type Env = Record<string, string>
/** Environment variables of disabled agents, for each run of the setup. They are restored if the agent is enabled again. */
const environments = new WeakMap<object, Map<string, Env>>()

export function useSetupAgents(): SetupAgents {
  const store = useVelmora()
  const { state } = store
  const { flow } = useOnboardingWizard()
  const run = flow.completedSteps
  let isFirstVisit = !environments.has(run)
  const memory = environments.get(run) ?? new Map<string, Env>()
  environments.set(run, memory)

  const detections = ref<AgentDetection[]>([])
  const [detecting, detectionFailed, refreshing, refreshFailed] = [
    ref(false),
    ref(false),
    ref(false),
    ref(false),
  ]
  let isGone = false
  let isTouched = state.settingsDraft.customAgents.length > 0
  let isApplying = false
  watch(
    () => [
      state.settingsDraft.enabledRegistryAgents,
      state.settingsDraft.defaultAiProvider,
      state.settingsDraft.customAgents,
    ],
    () => (isTouched ||= !isApplying),
    { deep: true, flush: 'sync' },
  )

  const isEnabled = (id: string) => state.settingsDraft.enabledRegistryAgents.some(agent => agent.id === id)
  const ordered = computed(() => orderSetupAgents(state.registryAgents, detections.value))

  async function detect(): Promise<void> {
    if (detecting.value) return
    detecting.value = true
    detectionFailed.value = false
    try {
      const found = await invokeBackend('detect_agent_clis')
      if (isGone) return
      detections.value = found
      const proposal = isFirstVisit && !isTouched ? suggestDetectedAgents(found, state.settingsDraft) : null
      isFirstVisit = false
      isApplying = true
      Object.assign(state.settingsDraft, proposal)
      isApplying = false
    } catch {
      detectionFailed.value = !isGone
    } finally {
      detecting.value = false
    }
  }
  async function refresh(): Promise<void> {
    if (refreshing.value) return
    refreshing.value = true
    refreshFailed.value = false
    await store
      .refreshRegistryAgents({ rethrow: true })
      .catch(() => (refreshFailed.value = true))
      .finally(() => (refreshing.value = false))
  }
  void detect()
  if (!state.registryAgents.length) void refresh()

  onScopeDispose(() => {
    isGone = true
    const { customAgents, defaultAiProvider: id } = state.settingsDraft
    const agent = findAgent(id, state.registryAgents, state.availableAgents)
    const isChosen = isEnabled(id) || customAgents.some(custom => custom.id === id)
    const status = state.agentAuthStatuses[baseAgentId(id)]
    const isSignedIn = !!status && status.kind !== 'none'
    const cantRun = state.availableAgents.some(known => known.id === id && !isAgentAvailable(known))
    const note = cantRun ? " · can't run" : isSignedIn ? ' · signed in' : ''
    flow.summary.agent = agent && isChosen ? `${agent.name}${note}` : null
    flow.summary.agentCantRun = flow.summary.agent !== null && cantRun
  })

  return {
    shown: computed(() => [
      ...ordered.value.visible,
      ...ordered.value.hidden.filter(({ id }) => isEnabled(id)),
    ]),
    hasMore: computed(() => {
      const listed = ordered.value.visible.map(({ id }) => id)
      return listRegistryOffers(state.settingsDraft, state.registryAgents, '', listed).length > 0
    }),
    detections,
    detecting,
    detectionFailed,
    refreshing,
    refreshFailed,
    isEnabled,
    setEnabled(id, enabled) {
      const draft = state.settingsDraft
      const known = draft.enabledRegistryAgents.find(agent => agent.id === id)
      if (known) memory.set(id, { ...known.env })
      if (enabled === !!known) return
      Object.assign(
        draft,
        enableAgent(draft, state.registryAgents, id, enabled ? { ...memory.get(id) } : null),
      )
    },
    selectDefault(id) {
      isTouched = true
      if (isEnabled(id)) state.settingsDraft.defaultAiProvider = id
    },
    detect,
    refresh,
  }
}
