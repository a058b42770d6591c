import { baseAgentId } from '@shared/agent-ids.ts'
import type { AgentAuthChange, AgentAuthProbe, AgentAuthStatus } from '@shared/contract/agents.ts'
import { shallowReactive } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { invokeBackend, isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { createStaleResultGuard } from '../app/stale-results.ts'
import { onAppStateReset } from '../app/state-reset.ts'

const STALE_MS = 600_000

export interface AgentAuthView extends Omit<AgentAuthProbe, 'probedAtMs'> {
  probedAtMs: number | null
  probing: boolean
  stale: boolean
}
export interface AgentAuthSlice {
  loadAgentAuthStatuses: () => Promise<void>
  /** Asks the agent for its sign-in status. Concurrent calls for the same agent share one request. */
  probeAgentAuth: (agentId: string) => Promise<AgentAuthProbe>
  agentAuthFor: (agentId: string) => AgentAuthView
  handleAgentAuthChanged: (change: AgentAuthChange) => void
}

export function createAgentAuthSlice(state: AppState): AgentAuthSlice {
  const probes = shallowReactive(new Map<string, AgentAuthProbe>())
  const running = shallowReactive(new Map<string, Promise<AgentAuthProbe>>())
  /** By agent id, the value of `changes` at its last status change. Replies to requests that were sent earlier are ignored. */
  const versions = new Map<string, number>()
  let [changes, loads] = [0, 0]
  onAppStateReset(state, () => [probes, running, versions].forEach(known => known.clear()), {
    detached: true,
  })

  function holdProbe(agentId: string, probe: AgentAuthProbe): void {
    if (probe.probedAtMs >= (probes.get(agentId)?.probedAtMs ?? 0)) probes.set(agentId, probe)
  }
  function holdStatus(agentId: string, status: AgentAuthStatus | null): void {
    const held = state.agentAuthStatuses[agentId]
    if (status && held && status.updatedAtMs < held.updatedAtMs) return
    versions.set(agentId, ++changes)
    if (status) state.agentAuthStatuses[agentId] = status
    else delete state.agentAuthStatuses[agentId]
  }
  async function probe(agentId: string): Promise<AgentAuthProbe> {
    const isCurrent = createStaleResultGuard(state)
    const before = changes
    const reply = await invokeBackend('probe_agent_auth', { agentId })
    if (!isCurrent()) return reply
    holdProbe(agentId, reply)
    const base = baseAgentId(agentId)
    if ((versions.get(base) ?? 0) <= before) holdStatus(base, reply.status)
    return reply
  }

  return {
    async loadAgentAuthStatuses() {
      const isCurrent = createStaleResultGuard(state)
      const [load, before] = [++loads, changes]
      try {
        const loaded = await invokeBackend('get_agent_auth_statuses')
        if (!isCurrent() || load !== loads) return
        const merged = { ...loaded }
        for (const [id, status] of Object.entries(state.agentAuthStatuses))
          if ((versions.get(id) ?? 0) > before || status.updatedAtMs > (loaded[id]?.updatedAtMs ?? Infinity))
            merged[id] = status
        for (const [id, version] of versions)
          if (version > before && !state.agentAuthStatuses[id]) delete merged[id]
        state.agentAuthStatuses = merged
      } catch (error) {
        console.warn('[agent-auth] Failed to load authentication status:', error)
      }
    },
    probeAgentAuth(agentId) {
      if (isRemoteControlClient())
        return Promise.reject(new Error('Agent auth probing requires an active desktop client'))
      const known = running.get(agentId)
      if (known) return known
      const run = probe(agentId).finally(() => running.get(agentId) === run && running.delete(agentId))
      running.set(agentId, run)
      return run
    },
    agentAuthFor(agentId) {
      const held = probes.get(agentId)
      return {
        status: state.agentAuthStatuses[baseAgentId(agentId)] ?? null,
        methods: held?.methods ?? [],
        supportsStatus: held?.supportsStatus ?? false,
        probedAtMs: held?.probedAtMs ?? null,
        probing: running.has(agentId),
        stale: !held || Date.now() - held.probedAtMs >= STALE_MS,
      }
    },
    handleAgentAuthChanged({ agentId, status, probeAgentId, probedAtMs, methods, supportsStatus }) {
      if (probedAtMs !== undefined && methods && supportsStatus !== undefined)
        holdProbe(probeAgentId ?? agentId, { probedAtMs, methods, supportsStatus, status })
      holdStatus(agentId, status)
    },
  }
}
