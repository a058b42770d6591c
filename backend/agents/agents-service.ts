import type { AgentAuthStatus } from '@shared/contract/agents.ts'
import { findProgram } from '@system/programs.ts'
import type { Backend, Service } from '../service.ts'
import { readSettings } from '../settings/settings-service.ts'
import { KNOWN_AGENTS } from './catalogue.ts'
import { learnNodeVersion } from './node-packages.ts'
import { endLeftOvers } from './marked-processes.ts'
import { listEnabledAgents, listKnownAgents, missingNode } from './resolve-agent.ts'
import { AUTH_KIND, prepareSignIn, probeSignIn } from './sign-in.ts'

/** State of the list of agents. The list is part of the app, so it is always up to date. */
const REGISTRY = { state: 'fresh' } as const
const LEFT_OVERS_MS = 2000

export function createAgentsService(backend: Backend): Service {
  const settings = () => readSettings(backend.database.documents)
  // Ends agents that were left running when the backend was killed. Done a little later, because looking through all processes
  // would slow down the start of the window.
  setTimeout(() => void endLeftOvers(), LEFT_OVERS_MS).unref()
  const known = () => ({ agents: listKnownAgents(), registry: REGISTRY })

  return {
    handlers: {
      async get_available_agents() {
        await learnNodeVersion()
        return { agents: listEnabledAgents(settings()), registry: REGISTRY }
      },
      get_registry_agents: known,
      refresh_registry: known,
      get_agent_auth_statuses() {
        const { documents } = backend.database
        return documents.get<Record<string, AgentAuthStatus>>(AUTH_KIND, 'statuses') ?? {}
      },
      probe_agent_auth: ({ agentId }) => probeSignIn(backend, agentId),
      prepare_agent_terminal_login: ({ agentId, methodId }) => prepareSignIn(backend, agentId, methodId),
      async detect_agent_clis() {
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
