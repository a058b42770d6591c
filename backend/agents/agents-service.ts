import { homedir } from 'node:os'
import type { AgentAuthStatus } from '@shared/contract/agents.ts'
import type { Backend, Service } from '../service.ts'
import { readSettings } from '../settings/settings-service.ts'
import { AgentSession } from './agent-session.ts'
import { KNOWN_AGENTS } from './catalogue.ts'
import { findProgram } from './find-program.ts'
import { AUTH_KIND, probeSignIn } from './sign-in.ts'
import { listEnabledAgents, listKnownAgents, resolveAgent } from './resolve-agent.ts'

/** The catalogue that comes with the program; there is none to ask for a newer one yet. */
const REGISTRY = { state: 'stale' } as const

/** Which agents there are, which the person uses, and whether they are signed in. */
export function createAgentsService(backend: Backend): Service {
  const settings = () => readSettings(backend.database.documents)
  const known = () => ({ agents: listKnownAgents(), registry: REGISTRY })

  return {
    handlers: {
      get_available_agents: () => ({ agents: listEnabledAgents(settings()), registry: REGISTRY }),
      get_registry_agents: known,
      refresh_registry: known,
      get_agent_auth_statuses() {
        const { documents } = backend.database
        return documents.get<Record<string, AgentAuthStatus>>(AUTH_KIND, 'statuses') ?? {}
      },
      probe_agent_auth: ({ agentId }) => probeSignIn(backend, agentId),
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
