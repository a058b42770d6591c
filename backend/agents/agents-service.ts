import { baseAgentId } from '@shared/agent-ids.ts'
import type { AgentAuthStatus } from '@shared/contract/agents.ts'
import { enabledRegistryAgentsOf } from '@shared/settings/agent-settings.ts'
import { findProgram } from '@system/programs.ts'
import { endLeftOvers } from '@system/runs.ts'
import type { Backend, Service } from '../service.ts'
import { readSettings } from '../settings/settings-service.ts'
import { learnOwnEnvironment } from '../environment.ts'
import { isKnownAgent, KNOWN_AGENTS, listCatalogue } from './catalogue.ts'
import { learnNodeVersion, requirePackage } from './node-packages.ts'
import { removeOtherPrograms } from './registry/agent-programs.ts'
import {
  fetchIcons,
  keepVersions,
  openRegistry,
  refreshRegistry,
  registryStatus,
  takenAgents,
  takeVersion,
} from './registry/registry.ts'
import { listEnabledAgents, listOfferedAgents, missingNode } from './resolve-agent.ts'
import { AUTH_KIND, prepareSignIn, probeSignIn } from './sign-in.ts'

/** How long after the start the backend does what can wait. It would slow down the start of the window. */
const LATER_MS = 2000

export function createAgentsService(backend: Backend): Service {
  const settings = () => readSettings(backend.database.documents)
  const listAll = () => ({ agents: listOfferedAgents(), registry: registryStatus() })
  const tell = () => backend.emit('ai-agents:registry-refreshed', listAll())
  openRegistry(backend, tell)
  function noteUsedAgents(): void {
    const used = enabledRegistryAgentsOf(settings()).map(({ id }) => baseAgentId(id))
    keepVersions(id => used.includes(id), isKnownAgent)
  }
  async function refresh(): Promise<void> {
    await refreshRegistry()
    noteUsedAgents()
    // Icons are fetched in the background, because their server may take long.
    fetchIcons().then(
      isNew => isNew && tell(),
      (error: unknown) => console.error('The icons of agents could not be read:', error),
    )
  }
  backend.onEvent('settings:changed', noteUsedAgents)
  async function readLater(): Promise<void> {
    // More agents can run once the PATH of the person's login shell is known, so `tell` sends the list to the page again.
    await learnOwnEnvironment()
    await learnNodeVersion()
    await removeOtherPrograms(takenAgents())
    await refresh()
    tell()
  }
  setTimeout(() => {
    // Ends agents that were left running when the backend was killed.
    void endLeftOvers()
    readLater().catch((error: unknown) => console.error('The list of agents could not be read:', error))
  }, LATER_MS).unref()

  return {
    handlers: {
      async get_available_agents() {
        await learnNodeVersion()
        return { agents: listEnabledAgents(settings()), registry: registryStatus() }
      },
      get_registry_agents: listAll,
      async refresh_registry() {
        await refresh()
        return listAll()
      },
      async update_registry_agent({ agentId }) {
        const next = listCatalogue().find(({ id }) => id === agentId)?.next
        const known = KNOWN_AGENTS.find(({ id }) => id === agentId)
        if (next && known?.npmPackage) await requirePackage(`${known.npmPackage}@${next.version}`)
        if (next) takeVersion(next)
        tell()
        return null
      },
      get_agent_auth_statuses() {
        const { documents } = backend.database
        return documents.get<Record<string, AgentAuthStatus>>(AUTH_KIND, 'statuses') ?? {}
      },
      probe_agent_auth: ({ agentId }) => probeSignIn(backend, agentId),
      prepare_agent_terminal_login: ({ agentId, methodId }) => prepareSignIn(backend, agentId, methodId),
      async detect_agent_clis() {
        // The login shell's PATH may lead to a newer Node.js. Without it, agents would seem unable to start here, and a newcomer
        // would get another default agent.
        await learnOwnEnvironment()
        await learnNodeVersion()
        return KNOWN_AGENTS.map(agent => ({
          agentId: agent.id,
          found: findProgram(agent.command) !== null,
          missingNode: missingNode(agent),
        }))
      },
    },
  }
}
