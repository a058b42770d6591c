import { homedir } from 'node:os'
import { baseAgentId } from '@shared/agent-ids.ts'
import type { AgentAuthProbe, AgentAuthStatus } from '@shared/contract/agents.ts'
import type { Backend, Service } from '../service.ts'
import { readSettings } from '../settings/settings-service.ts'
import { AgentRefusal, AUTH_REQUIRED } from './agent-connection.ts'
import { AgentSession } from './agent-session.ts'
import { KNOWN_AGENTS } from './catalogue.ts'
import { findProgram } from './find-program.ts'
import { listEnabledAgents, listKnownAgents, resolveAgent } from './resolve-agent.ts'

const AUTH_KIND = 'agent-auth'
/** The catalogue that comes with the program; there is none to ask for a newer one yet. */
const REGISTRY = { state: 'stale' } as const

/** Which agents there are, which the person uses, and whether they are signed in. */
export function createAgentsService(backend: Backend): Service {
  const settings = () => readSettings(backend.database.documents)
  const known = () => ({ agents: listKnownAgents(), registry: REGISTRY })

  async function probe(agentId: string): Promise<AgentAuthProbe> {
    const { info, open } = await AgentSession.inspect(resolveAgent(settings(), agentId), homedir())
    const needsSignIn = open instanceof AgentRefusal && open.code === AUTH_REQUIRED
    if (open && !needsSignIn) throw open
    const now = Date.now()
    const status: AgentAuthStatus = { kind: needsSignIn ? 'none' : 'agent', updatedAtMs: now }
    return {
      methods: (info.authMethods ?? []).map(method => ({
        id: method.id,
        name: method.name,
        kind: 'type' in method ? method.type : 'agent',
      })),
      supportsStatus: true,
      probedAtMs: now,
      status,
    }
  }

  return {
    handlers: {
      get_available_agents: () => ({ agents: listEnabledAgents(settings()), registry: REGISTRY }),
      get_registry_agents: known,
      refresh_registry: known,
      get_agent_auth_statuses() {
        const { documents } = backend.database
        return documents.get<Record<string, AgentAuthStatus>>(AUTH_KIND, 'statuses') ?? {}
      },
      async probe_agent_auth({ agentId }) {
        const found = await probe(agentId)
        const { documents } = backend.database
        const statuses = documents.get<Record<string, AgentAuthStatus>>(AUTH_KIND, 'statuses')
        const base = baseAgentId(agentId)
        documents.put(AUTH_KIND, 'statuses', { ...statuses, [base]: found.status })
        backend.emit('agent-auth:changed', { ...found, agentId: base, probeAgentId: agentId })
        return found
      },
      async prepare_agent_terminal_login({ agentId, methodId }) {
        const launch = resolveAgent(settings(), agentId)
        const { info } = await AgentSession.inspect(launch, homedir())
        const method = info.authMethods?.find(({ id }) => id === methodId)
        if (!method || !('type' in method))
          throw new Error(`${launch.name} has no sign-in of this kind. Sign in with its own program.`)
        // Keys of the agent stay here: this record travels through the page.
        return {
          label: `Sign in to ${launch.name}`,
          cwd: homedir(),
          program: launch.program,
          args: [...launch.args, ...(method.args ?? [])],
          env: {},
        }
      },
      detect_agent_clis: () =>
        KNOWN_AGENTS.map(({ id, command }) => ({ agentId: id, found: findProgram(command) !== null })),
    },
  }
}
