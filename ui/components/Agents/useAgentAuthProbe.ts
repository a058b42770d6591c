import { baseAgentId } from '@shared/agent-ids.ts'
import type { AgentAuthStatus } from '@shared/contract/agents.ts'
import { plainFailure, toErrorMessage } from '@shared/errors.ts'
import { computed, type ComputedRef, onScopeDispose, ref, type Ref, watch } from 'vue'
import { agentAuthChipState, type AgentAuthChipState } from '@/model/agents/agent-auth-chip.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import type { AgentAuthView } from '@/store/agents/agent-auth-slice.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export interface AgentAuthChipModel extends AgentAuthChipState {
  check: () => void
}
export interface AgentAuthProbing {
  auth: ComputedRef<AgentAuthView>
  chip: ComputedRef<AgentAuthChipModel>
  signingIn: Ref<boolean>
  probe: () => Promise<void>
  done: (status: AgentAuthStatus) => void
}

/** A probe starts the agent, which is expensive, so only one runs at a time. */
let queue: Promise<unknown> = Promise.resolve()
let detection: Promise<string[]> | null = null
function detectAgents(): Promise<string[]> {
  detection ??= invokeBackend('detect_agent_clis')
    .then(found => found.filter(cli => cli.found).map(({ agentId }) => agentId))
    .catch(() => [])
    .finally(() => (detection = null))
  return detection
}

/** The sign-in state of an agent. Installed agents are probed automatically. */
export function useAgentAuthProbe(options: {
  agentId: () => string
  enabled: () => boolean
  autoProbe?: 'enabled'
}): AgentAuthProbing {
  const store = useVelmora()
  const signingIn = ref(false)
  const error = ref<string | null>(null)
  const reported = ref<AgentAuthStatus | null>(null)
  const installed = ref<string[]>([])
  const asked = ref(0)
  let generation = 0
  let isOver = false
  onScopeDispose(() => (isOver = true))

  if (!options.autoProbe) void detectAgents().then(found => (installed.value = found))
  const isAutomatic = computed(
    () =>
      options.enabled() &&
      (options.autoProbe === 'enabled' || installed.value.includes(baseAgentId(options.agentId()))),
  )
  const auth = computed(() => store.agentAuthFor(options.agentId()))
  const status = computed(() => {
    const [held, told] = [auth.value.status, reported.value]
    return told && (!held || told.updatedAtMs > held.updatedAtMs) ? told : held
  })

  async function ask(unbidden: boolean): Promise<void> {
    error.value = null
    asked.value++
    const own = generation
    const isWanted = () => !isOver && own === generation && (!unbidden || isAutomatic.value)
    const run = queue.then(async () => {
      if (!isWanted()) return
      try {
        // Save the settings first: the agent may just have been enabled, and the backend must know that before it starts the
        // agent.
        await store.flushSettingsAutosave()
        await store.probeAgentAuth(options.agentId())
        if (isWanted()) reported.value = null
      } catch (failure) {
        if (isWanted()) error.value = plainFailure(toErrorMessage(failure))
      }
    })
    queue = run
    await run
    if (own === generation) asked.value--
  }
  const probe = () => ask(false)
  watch(
    [options.agentId, isAutomatic],
    () => {
      generation++
      asked.value = 0
      reported.value = error.value = null
      signingIn.value = false
      if (isAutomatic.value) void ask(true)
    },
    { immediate: true },
  )
  return {
    auth,
    chip: computed(() => ({
      ...agentAuthChipState({
        status: status.value,
        methods: auth.value.methods,
        probing: auth.value.probing || asked.value > 0,
        error: error.value,
        known: auth.value.probedAtMs !== null || status.value !== null,
      }),
      check: () => void probe(),
    })),
    signingIn,
    probe,
    done(next) {
      reported.value = next
      error.value = null
      signingIn.value = false
    },
  }
}
