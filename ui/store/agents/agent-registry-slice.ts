import type { AgentCatalogReply } from '@shared/contract/agents.ts'
import { DEFAULT_AGENT_ID } from '@shared/agent-ids.ts'
import { watch } from 'vue'
import { isAgentAvailable, type ListedAgent } from '@/model/agents/agents.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { suggestDetectedAgents } from '@/model/onboarding/setup-agents.ts'
import { invokeBackend, isRemoteControlClient } from '@/platform/backend-bridge.ts'
import type { SettingsKey } from '@/settings/schema-engine.ts'
import { cloneSettings, pickSettings } from '@/settings/settings-snapshots.ts'
import { createStaleResultGuard } from '../app/stale-results.ts'
import { saveAgentAvailableCommands, saveAgentConfigOptions, saveListedAgents } from '../ai/ai-storage.ts'
import type { AgentProbe } from '../ai/agent-probe.ts'
import type { SettingsSlice } from '../settings/settings-slice.ts'

export interface AgentRegistrySlice {
  loadAvailableAgents: () => Promise<void>
  loadRegistryAgents: () => Promise<void>
  /** Reloads the list of agents, then asks the agents in use for their options again. */
  refreshRegistryAgents: (options?: { rethrow?: boolean }) => Promise<void>
  applyRegistry: (reply: AgentCatalogReply | null) => Promise<void>
  /** Uses an agent in the newer version that the registry offers. */
  updateRegistryAgent: (agentId: string) => Promise<void>
}

/**
 * The agents that the user will probably need next, each with its working folder: those chosen in the settings and those of open
 * threads.
 */
function listAgentProbeTargets(state: AppState): { agentId: string; cwd: string | undefined }[] {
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
  store: Pick<AgentProbe, 'probeAgentConfigOptions'> & Pick<SettingsSlice, 'applyCommittedSettings'>,
): AgentRegistrySlice {
  /** Whether nobody has chosen an agent yet, neither in the setup nor by using one. */
  const isNewcomer = async () =>
    !state.settings.onboardingSetupDone &&
    !state.settings.onboardingTutorialSeen &&
    !(await invokeBackend('list_ai_thread_summaries')).some(({ turnCount }) => turnCount > 0)
  /**
   * If the default agent can't run on this computer, chooses another one for a newcomer, whose first message would fail. People
   * who have used an agent keep it: it may run again at the next start, and their prompts must not go to another maker. Returns
   * whether the list of agents has changed since.
   */
  async function replaceInitialDefault(agents: readonly ListedAgent[]): Promise<boolean> {
    const { settings, settingsDraft: draft } = state
    const canRunDefault = (listed: readonly ListedAgent[]) =>
      listed.some(agent => agent.id === DEFAULT_AGENT_ID && isAgentAvailable(agent))
    const isFine = draft.defaultAiProvider !== DEFAULT_AGENT_ID || canRunDefault(agents)
    if (!agents.length || isFine || isRemoteControlClient() || !(await isNewcomer())) return false
    // Detecting programs waits for the environment of the person's shell. Only then does the list know all agents that can run.
    const detected = await invokeBackend('detect_agent_clis')
    const { agents: complete } = await invokeBackend('get_available_agents')
    if (canRunDefault(complete)) return true
    const canRun = complete.find(isAgentAvailable)
    const choice = canRun ? { defaultAiProvider: canRun.id } : suggestDetectedAgents(detected, draft)
    if (!choice) return false
    // Saved here instead of with the person's edits, because "Undo" in the settings would revert it together with the last edit.
    const record = await invokeBackend('save_settings', {
      settings: cloneSettings({ ...settings, ...choice }),
      base: pickSettings(settings, Object.keys(choice) as SettingsKey[]),
    })
    store.applyCommittedSettings(record, { recordHistory: false })
    return true
  }
  async function load(
    command: 'get_available_agents' | 'get_registry_agents',
    list: 'availableAgents' | 'registryAgents',
    failure: string,
  ): Promise<void> {
    const isCurrent = createStaleResultGuard(state)
    try {
      let reply = await invokeBackend(command)
      // A list in which no agent can run would replace a thread's prompt by a notice, and with it the text that is being typed.
      const isReplaced =
        list === 'availableAgents' && (await replaceInitialDefault(reply.agents).catch(() => false))
      if (isReplaced) reply = await invokeBackend(command)
      if (!isCurrent()) return
      Object.assign(state, { [list]: reply.agents, agentRegistryStatus: reply.registry })
      if (list === 'availableAgents') saveListedAgents(reply.agents)
    } catch (error) {
      console.warn(failure, error)
    }
  }
  const loadAvailableAgents = () =>
    load('get_available_agents', 'availableAgents', '[ai-providers] Failed to fetch agents:')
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
    async applyRegistry(reply) {
      // The agents in use get their icons and versions from the registry, too. They come first, as at the start of the page.
      await loadAvailableAgents()
      if (reply?.agents.length)
        Object.assign(state, { registryAgents: reply.agents, agentRegistryStatus: reply.registry })
      else await loadRegistryAgents()
    },
    async updateRegistryAgent(agentId) {
      await invokeBackend('update_registry_agent', { agentId })
      // Starts the new version once, which fetches it and reads its models.
      await store.probeAgentConfigOptions(agentId, undefined, { force: true })
    },
  }
}
