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
import type { AgentLaunch } from './agent-process.ts'
import { AgentSession } from './agent-session.ts'
import { findSignInCommand, resolveAgent } from './resolve-agent.ts'

export const AUTH_KIND = 'agent-auth'
const SIGN_INS = 'sign-ins'
/** How long to wait until an agent reports if the person is signed in. Agents that do so report it soon after their start. */
const STATUS_MS = 15_000

const launch = ({ database }: Backend, agentId: string) =>
  resolveAgent(readSettings(database.documents), agentId)

/** How the person can sign in, by the agent's command. That names its version, with which the ways to sign in change. */
const knownMethods = new Map<string, AuthMethod[]>()
const commandLine = ({ args, program }: AgentLaunch) => [program, ...args].join(' ')

/** Returns the command for signing in. Some agents send it along with a method. */
function commandOf({ _meta }: AuthMethod): { command: string; args: string[] } | null {
  const { command, args } = (_meta?.['terminal-auth'] ?? {}) as { command?: unknown; args?: unknown }
  return typeof command === 'string' ? { command, args: Array.isArray(args) ? args.map(String) : [] } : null
}
function kindOf(agentId: string, method: AuthMethod): string {
  if ('type' in method) return method.type
  return commandOf(method) || findSignInCommand(agentId, method.id) ? 'terminal' : 'agent'
}

/** Finds out if the person is signed in, for agents that don't report it. Without a sign-in, creating a session fails. */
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
  // For each agent, the id of the session that checks use. A new session for each check would fill the agent's history.
  const listKnown = () => documents.get<Record<string, string>>(AUTH_KIND, 'sessions') ?? {}
  const sessionId = listKnown()[agentId]
  try {
    if (sessionId && (canResume || loadSession))
      try {
        await session.request(canResume ? 'session/resume' : 'session/load', { ...place, sessionId })
        return 'agent'
      } catch (error) {
        // The agent doesn't know the session any more, so a new one is created.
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
  // Stores the result for each account, because one may use a subscription and another an API key.
  const each = documents.get<Record<string, AgentAuthStatus>>(AUTH_KIND, SIGN_INS)
  documents.put(AUTH_KIND, SIGN_INS, { ...each, [agentId]: status })
}

/** Returns if the person is signed in to an account. If that isn't known, returns the last result for the same agent. */
export const findSignIn = (documents: Documents, agentId: string): AgentAuthStatus | undefined =>
  documents.get<Record<string, AgentAuthStatus>>(AUTH_KIND, SIGN_INS)?.[agentId] ??
  documents.get<Record<string, AgentAuthStatus>>(AUTH_KIND, 'statuses')?.[baseAgentId(agentId)]

/** Checks if the person is signed in to an agent, and tells the page. */
export async function probeSignIn(
  backend: Backend,
  agentId: string,
  loginResult?: 'succeeded' | 'failed',
): Promise<AgentAuthProbe> {
  const cwd = join(backend.folder, 'sign-in')
  mkdirSync(cwd, { recursive: true })
  const agent = launch(backend, agentId)
  const found = await AgentSession.inspect(agent, cwd, async (session, info) => {
    knownMethods.set(commandLine(agent), info.authMethods ?? [])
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
/** Notes that the person isn't signed in. Called when an agent has refused a prompt for that reason. */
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
  const agent = launch(backend, agentId)
  const { name, program, args } = agent
  const methods =
    knownMethods.get(commandLine(agent)) ??
    (await AgentSession.inspect(agent, homedir(), (_, info) => Promise.resolve(info.authMethods ?? [])))
  knownMethods.set(commandLine(agent), methods)
  const method = methods.find(({ id }) => id === methodId)
  // This record is sent to the page, so it must not contain the agent's keys.
  const login = { label: `Sign in to ${name}`, cwd: homedir(), env: {} }
  if (method && 'type' in method && method.type === 'terminal')
    return { ...login, program, args: [...args, ...(method.args ?? [])], env: method.env ?? {} }
  const given = method && commandOf(method)
  if (given) return { ...login, program: given.command, args: given.args }
  const own = findSignInCommand(agentId, methodId)
  if (own) return { ...login, ...own }
  throw new Error(`${name} has no sign-in of this kind. Sign in with its own program.`)
}

/** Returns the agent's keys for the terminal in which the person signs in. They are never sent to the page. */
export function getSignInEnvironment(backend: Backend, agentId: string): NodeJS.ProcessEnv {
  return launch(backend, agentId).env
}
/** Checks the sign-in when its terminal has ended, because the page waits for the result. */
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
