import type { AgentCatalogReply } from '@shared/contract/agents.ts'
import { DEFAULT_AGENT_ID } from '@shared/agent-ids.ts'
import { watch } from 'vue'
import { isAgentAvailable } from '@/model/agents/agents.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { suggestDetectedAgents } from '@/model/onboarding/setup-agents.ts'
import { invokeBackend, isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { createStaleResultGuard } from '../app/stale-results.ts'
import { saveAgentAvailableCommands, saveAgentConfigOptions, saveListedAgents } from '../ai/ai-storage.ts'
import type { AgentProbe } from '../ai/agent-probe.ts'

export interface AgentRegistrySlice {
  loadAvailableAgents: () => Promise<void>
  loadRegistryAgents: () => Promise<void>
  /** Reloads the list of agents, then asks the agents in use for their options again. */
  refreshRegistryAgents: (options?: { rethrow?: boolean }) => Promise<void>
  applyRegistry: (reply: AgentCatalogReply | null) => void
}

/**
 * The agents that the user will probably need next, each with its working folder: those chosen in the settings and those of open
 * threads.
 */
export function listAgentProbeTargets(state: AppState): { agentId: string; cwd: string | undefined }[] {
  const { defaultAiProvider, aiTitleProvider, gitCommitMessageProvider } = state.settings
  const targets = new Map<string, string | undefined>()
  for (const id of [defaultAiProvider, aiTitleProvider, gitCommitMessageProvider])
    if (id) targets.set(id, undefined)
  const sessions = Object.entries(state.aiSessions).flatMap(([key, session]) =>
    key.startsWith('probe-') ? [] : session,
  )
  for (const { provider, cwd } of [...sessions, ...Object.values(state.aiThreadSummaries)])
    if (provider) targets.set(provider, cwd)
  const missing = state.availableAgents.filter(agent => !isAgentAvailable(agent)).map(({ id }) => id)
  return [...targets].filter(([id]) => !missing.includes(id)).map(([agentId, cwd]) => ({ agentId, cwd }))
}

export function createAgentRegistrySlice(
  state: AppState,
  store: Pick<AgentProbe, 'probeAgentConfigOptions'>,
): AgentRegistrySlice {
  async function load(
    command: 'get_available_agents' | 'get_registry_agents',
    list: 'availableAgents' | 'registryAgents',
    failure: string,
  ): Promise<void> {
    const isCurrent = createStaleResultGuard(state)
    try {
      const { agents, registry } = await invokeBackend(command)
      if (!isCurrent()) return
      Object.assign(state, { [list]: agents, agentRegistryStatus: registry })
      if (list === 'availableAgents') saveListedAgents(agents)
    } catch (error) {
      console.warn(failure, error)
    }
  }
  /**
   * If the default agent can't run on this computer, chooses another one. Otherwise, a new user's first message would fail. An
   * agent that the user has chosen is kept.
   */
  async function replaceInitialDefault(): Promise<void> {
    const draft = state.settingsDraft
    const canRun = state.availableAgents.filter(isAgentAvailable)
    const isFine =
      draft.defaultAiProvider !== DEFAULT_AGENT_ID || canRun.some(({ id }) => id === DEFAULT_AGENT_ID)
    if (isFine || isRemoteControlClient()) return
    if (canRun[0]) draft.defaultAiProvider = canRun[0].id
    else Object.assign(draft, suggestDetectedAgents(await invokeBackend('detect_agent_clis'), draft))
  }
  async function loadAvailableAgents(): Promise<void> {
    await load('get_available_agents', 'availableAgents', '[ai-providers] Failed to fetch agents:')
    if (state.availableAgents.length) await replaceInitialDefault()
  }
  const loadRegistryAgents = () =>
    load('get_registry_agents', 'registryAgents', '[ai-providers] Failed to fetch registry agents:')

  watch(
    () => JSON.stringify([state.settings.enabledRegistryAgents, state.settings.customAgents]),
    () => state.ready && void loadAvailableAgents(),
  )
  return {
    loadAvailableAgents,
    loadRegistryAgents,
    async refreshRegistryAgents({ rethrow = false } = {}) {
      const isCurrent = createStaleResultGuard(state)
      try {
        const { agents, registry } = await invokeBackend('refresh_registry')
        if (isCurrent()) Object.assign(state, { registryAgents: agents, agentRegistryStatus: registry })
      } catch (error) {
        if (rethrow) throw error
        console.warn('[ai-providers] Failed to refresh registry:', error)
      }
      if (!isCurrent()) return
      await loadAvailableAgents()
      if (!isCurrent()) return
      Object.assign(state, { agentConfigOptions: {}, agentAvailableCommands: {} })
      saveAgentConfigOptions(state)
      saveAgentAvailableCommands(state)
      await Promise.all(
        listAgentProbeTargets(state).map(({ agentId, cwd }) =>
          store.probeAgentConfigOptions(agentId, cwd, { force: true }),
        ),
      )
    },
    applyRegistry(reply) {
      if (reply?.agents.length)
        Object.assign(state, { registryAgents: reply.agents, agentRegistryStatus: reply.registry })
      else void loadRegistryAgents()
    },
  }
}
