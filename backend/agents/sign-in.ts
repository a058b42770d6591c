import { mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { AuthMethod, InitializeResponse } from '@agentclientprotocol/sdk'
import { baseAgentId } from '@shared/agent-ids.ts'
import type { AgentAuthProbe, AgentAuthStatus, AgentTerminalLogin } from '@shared/contract/agents.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { Backend } from '../service.ts'
import { readSettings } from '../settings/settings-service.ts'
import type { Documents } from '../storage/documents.ts'
import { AgentRefusal, AUTH_REQUIRED } from './agent-connection.ts'
import { AgentSession } from './agent-session.ts'
import { findSignInCommand, resolveAgent } from './resolve-agent.ts'

export const AUTH_KIND = 'agent-auth'
const SIGN_INS = 'sign-ins'
/** Agents that report their sign-in status do so soon after their start. */
const STATUS_MS = 15_000

const launch = ({ database }: Backend, agentId: string) =>
  resolveAgent(readSettings(database.documents), agentId)

/** Sign-in methods by agent. They change only with the agent's version. */
const knownMethods = new Map<string, AuthMethod[]>()

/** The sign-in command that some agents send as metadata of a method. */
function commandOf({ _meta }: AuthMethod): { command: string; args: string[] } | null {
  const { command, args } = (_meta?.['terminal-auth'] ?? {}) as { command?: unknown; args?: unknown }
  return typeof command === 'string' ? { command, args: Array.isArray(args) ? args.map(String) : [] } : null
}
function kindOf(agentId: string, method: AuthMethod): string {
  if ('type' in method) return method.type
  return commandOf(method) || findSignInCommand(agentId, method.id) ? 'terminal' : 'agent'
}

/** For agents without a sign-in status: creating a session fails when nobody is signed in. */
async function trySession(
  { database: { documents } }: Backend,
  agentId: string,
  session: AgentSession,
  { agentCapabilities = {} }: InitializeResponse,
  cwd: string,
): Promise<string> {
  const { loadSession, sessionCapabilities } = agentCapabilities
  const { delete: canDelete, resume: canResume } = (sessionCapabilities ?? {}) as Record<string, unknown>
  const place = { cwd, mcpServers: [] }
  // Reuse one session. A new one for each check would fill the agent's history.
  const listKnown = () => documents.get<Record<string, string>>(AUTH_KIND, 'sessions') ?? {}
  const sessionId = listKnown()[agentId]
  try {
    if (sessionId && (canResume || loadSession))
      try {
        await session.request(canResume ? 'session/resume' : 'session/load', { ...place, sessionId })
        return 'agent'
      } catch (error) {
        // The agent no longer knows the session.
        if (!(error instanceof AgentRefusal) || error.code === AUTH_REQUIRED) throw error
      }
    const made = await session.request('session/new', place)
    if (canDelete) await session.request('session/delete', { sessionId: made.sessionId }).catch(() => {})
    else documents.put(AUTH_KIND, 'sessions', { ...listKnown(), [agentId]: made.sessionId })
    return 'agent'
  } catch (error) {
    if (error instanceof AgentRefusal && error.code === AUTH_REQUIRED) return 'none'
    throw error
  }
}

function keepStatus({ database: { documents } }: Backend, agentId: string, status: AgentAuthStatus): void {
  const statuses = documents.get<Record<string, AgentAuthStatus>>(AUTH_KIND, 'statuses')
  documents.put(AUTH_KIND, 'statuses', { ...statuses, [baseAgentId(agentId)]: status })
  // Store each account separately: one may use a subscription, another an API key.
  const each = documents.get<Record<string, AgentAuthStatus>>(AUTH_KIND, SIGN_INS)
  documents.put(AUTH_KIND, SIGN_INS, { ...each, [agentId]: status })
}

/** The status of an account, or else the last one of the same agent. */
export const findSignIn = (documents: Documents, agentId: string): AgentAuthStatus | undefined =>
  documents.get<Record<string, AgentAuthStatus>>(AUTH_KIND, SIGN_INS)?.[agentId] ??
  documents.get<Record<string, AgentAuthStatus>>(AUTH_KIND, 'statuses')?.[baseAgentId(agentId)]

/** Checks whether the person is signed in to an agent, and reports it to the page. */
export async function probeSignIn(
  backend: Backend,
  agentId: string,
  loginResult?: 'succeeded' | 'failed',
): Promise<AgentAuthProbe> {
  const cwd = join(backend.folder, 'sign-in')
  mkdirSync(cwd, { recursive: true })
  const found = await AgentSession.inspect(launch(backend, agentId), cwd, async (session, info) => {
    knownMethods.set(agentId, info.authMethods ?? [])
    const tells = info.agentCapabilities?._meta?.authStatus !== undefined
    const notice = tells ? await session.waitForNotice('_auth/status_update', STATUS_MS) : undefined
    const { authStatus } = (notice ?? {}) as { authStatus?: { kind?: unknown; label?: unknown } }
    const kind =
      typeof authStatus?.kind === 'string'
        ? authStatus.kind
        : await trySession(backend, agentId, session, info, cwd)
    const now = Date.now()
    const label = kind !== 'none' && typeof authStatus?.label === 'string' ? authStatus.label : undefined
    return {
      methods: (info.authMethods ?? []).map(method => ({
        id: method.id,
        name: method.name,
        kind: kindOf(agentId, method),
      })),
      supportsStatus: true,
      probedAtMs: now,
      status: { kind, ...(label && { label }), updatedAtMs: now },
    }
  })
  keepStatus(backend, agentId, found.status)
  backend.emit('agent-auth:changed', {
    ...found,
    agentId: baseAgentId(agentId),
    probeAgentId: agentId,
    ...(loginResult && { loginResult }),
  })
  return found
}
/** An agent refused a prompt because of a missing sign-in, so the stored status is outdated. */
export function noteSignedOut(backend: Backend, agentId: string): void {
  const status = { kind: 'none', updatedAtMs: Date.now() }
  keepStatus(backend, agentId, status)
  backend.emit('agent-auth:changed', { agentId: baseAgentId(agentId), probeAgentId: agentId, status })
}

export async function prepareSignIn(
  backend: Backend,
  agentId: string,
  methodId: string,
): Promise<AgentTerminalLogin> {
  const { name, program, args } = launch(backend, agentId)
  const methods =
    knownMethods.get(agentId) ??
    (await AgentSession.inspect(launch(backend, agentId), homedir(), (_, info) =>
      Promise.resolve(info.authMethods ?? []),
    ))
  knownMethods.set(agentId, methods)
  const method = methods.find(({ id }) => id === methodId)
  // This record is sent to the page, so it contains no keys of the agent.
  const login = { label: `Sign in to ${name}`, cwd: homedir(), env: {} }
  if (method && 'type' in method && method.type === 'terminal')
    return { ...login, program, args: [...args, ...(method.args ?? [])], env: method.env ?? {} }
  const given = method && commandOf(method)
  if (given) return { ...login, program: given.command, args: given.args }
  const own = findSignInCommand(agentId, methodId)
  if (own) return { ...login, program, args: own }
  throw new Error(`${name} has no sign-in of this kind. Sign in with its own program.`)
}

/** The agent's keys for the sign-in terminal. They are never sent to the page. */
export function getSignInEnvironment(backend: Backend, agentId: string): Record<string, string> {
  return launch(backend, agentId).env
}
/** Called when the sign-in terminal has ended. The page waits for the result. */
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
