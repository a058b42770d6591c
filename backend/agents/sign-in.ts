import { homedir } from 'node:os'
import { baseAgentId } from '@shared/agent-ids.ts'
import type { AgentAuthProbe, AgentAuthStatus } from '@shared/contract/agents.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { Backend } from '../service.ts'
import { readSettings } from '../settings/settings-service.ts'
import { AgentRefusal, AUTH_REQUIRED } from './agent-connection.ts'
import { AgentSession } from './agent-session.ts'
import { resolveAgent } from './resolve-agent.ts'

export const AUTH_KIND = 'agent-auth'

const launch = ({ database }: Backend, agentId: string) =>
  resolveAgent(readSettings(database.documents), agentId)

/** Asks an agent whether the person is signed in, and tells the page. */
export async function probeSignIn(
  backend: Backend,
  agentId: string,
  loginResult?: 'succeeded' | 'failed',
): Promise<AgentAuthProbe> {
  const { info, open } = await AgentSession.inspect(launch(backend, agentId), homedir())
  const needsSignIn = open instanceof AgentRefusal && open.code === AUTH_REQUIRED
  if (open && !needsSignIn) throw open
  const now = Date.now()
  const status: AgentAuthStatus = { kind: needsSignIn ? 'none' : 'agent', updatedAtMs: now }
  const found: AgentAuthProbe = {
    methods: (info.authMethods ?? []).map(method => ({
      id: method.id,
      name: method.name,
      kind: 'type' in method ? method.type : 'agent',
    })),
    supportsStatus: true,
    probedAtMs: now,
    status,
  }
  const { documents } = backend.database
  const statuses = documents.get<Record<string, AgentAuthStatus>>(AUTH_KIND, 'statuses')
  const base = baseAgentId(agentId)
  documents.put(AUTH_KIND, 'statuses', { ...statuses, [base]: status })
  backend.emit('agent-auth:changed', {
    ...found,
    agentId: base,
    probeAgentId: agentId,
    ...(loginResult && { loginResult }),
  })
  return found
}

/** The agent's own keys, for the terminal in which the person signs in. They never pass through the page. */
export function getSignInEnvironment(backend: Backend, agentId: string): Record<string, string> {
  return launch(backend, agentId).env
}
/** After that terminal has ended: the page waits to hear how it went. */
export async function reportSignIn(backend: Backend, agentId: string, success: boolean): Promise<void> {
  try {
    await probeSignIn(backend, agentId, success ? 'succeeded' : 'failed')
  } catch (error) {
    backend.emit('agent-auth:changed', {
      agentId: baseAgentId(agentId),
      probeAgentId: agentId,
      status: null,
      loginResult: 'failed',
      error: toErrorMessage(error),
    })
  }
}
