import { once } from 'node:events'
import { basename, extname } from 'node:path'
import { baseAgentId } from '@shared/agent-ids.ts'
import { APP_VERSION } from '@shared/version.ts'
import { callAfter } from '../call-at.ts'
import { environmentOf } from '../environment.ts'
import { isTrusted, requireTrustedFiles } from '../git/trust.ts'
import { AgentConnection, methodNotFound } from './agent-connection.ts'
import { agentEnvironment, type AgentLaunch, AgentProcess } from './agent-process.ts'
import { askAboutNewServers } from './project-servers.ts'

interface Start {
  cwd: string
  signal?: AbortSignal
  /** Tools that the agent may not use. */
  off?: readonly string[]
}
/** Tells if an agent is started by the program with this name, as an agent of the public list or as a custom agent's command. */
const isStartedBy = ({ id, program }: AgentLaunch, name: string): boolean =>
  baseAgentId(id) === name || basename(program, extname(program)) === name

/** Starts an agent's program to read its settings, and ends it afterwards. Null if that fails, takes too long or is aborted. */
async function askProgram<Answer>(
  launch: AgentLaunch,
  { cwd, signal }: Start,
  ask: (process: AgentProcess) => Promise<Answer>,
): Promise<Answer | null> {
  const process = new AgentProcess(launch, cwd)
  let cancel = () => {}
  const failed = new Promise<never>((_, fail) => {
    process.onFailedStart(fail)
    const giveUp = () => fail(new Error('It did not answer.'))
    cancel = callAfter(launch.startMs, giveUp)
    if (signal?.aborted) giveUp()
    signal?.addEventListener('abort', giveUp, { once: true })
  })
  try {
    return await Promise.race([ask(process), failed])
  } catch (error) {
    console.warn(`[agents] the settings of ${launch.name} could not be read:`, (error as Error).message)
    return null
  } finally {
    cancel()
    void process.end()
  }
}

interface CodexSettings {
  sandbox_mode?: string | null
  default_permissions?: string | null
  approval_policy?: unknown
  approvals_reviewer?: string | null
}
/**
 * Returns the mode of the Codex adapter that matches the person's settings of Codex, or the next stricter one. Undefined if they
 * use a permission profile of their own, because the adapter finds that itself.
 */
export function toCodexMode(settings: CodexSettings | null): string | undefined {
  if (!settings) return 'read-only'
  const { approval_policy, approvals_reviewer, default_permissions, sandbox_mode } = settings
  if (default_permissions && !default_permissions.startsWith(':')) return undefined
  const access = sandbox_mode ?? default_permissions ?? 'workspace-write'
  if (access.endsWith('read-only') || approval_policy === 'untrusted') return 'read-only'
  if (access.includes('danger')) return 'agent-full-access'
  return approvals_reviewer === 'auto_review' ? 'agent' : 'workspace-write'
}
/** Asks Codex for the person's settings that apply in a folder. They come from several files, which only Codex knows. */
const readCodexSettings = (launch: AgentLaunch, start: Start): Promise<CodexSettings | null> =>
  askProgram({ ...launch, args: [...launch.args, 'cli', 'app-server'] }, start, async process => {
    const connection = new AgentConnection(process.output, process.input, {
      request: method => Promise.reject(methodNotFound(method)),
      notification() {},
      fault: what => connection.close(new Error(`It ${what}.`)),
      clean: text => text,
    })
    process.onEnd(how => connection.close(new Error(`It ended (${how}).`)))
    await connection.request('initialize', { clientInfo: { name: 'orvo', version: APP_VERSION } })
    connection.notify('initialized', {})
    const { config } = await connection.request<{ config: CodexSettings }>('config/read', { cwd: start.cwd })
    return config
  })

/** Asks OpenCode for the person's settings that apply in a folder. Null for other agents, and if OpenCode fails. */
export async function readOpenCodeSettings(launch: AgentLaunch, start: Start): Promise<object | null> {
  if (!isStartedBy(launch, 'opencode')) return null
  const args = [...launch.args.filter(arg => arg !== 'acp'), 'debug', 'config']
  return await askProgram({ ...launch, args }, start, async process => {
    let text = ''
    process.output.on('data', (part: Buffer) => (text += part.toString()))
    await new Promise<void>(done => process.onEnd(() => done()))
    return JSON.parse(text) as object
  })
}

/**
 * Adds variables to an agent's environment by which it follows the same settings as in the person's own terminal. Variables that
 * the person has set themselves stay. In that terminal, the agent would ask whether to trust the folder, so Orvo asks before.
 */
export async function asInTerminal(launch: AgentLaunch, start: Start): Promise<AgentLaunch> {
  await requireTrustedFiles(start.cwd)
  const env = await environmentOf(start.cwd, start.signal)
  const known = agentEnvironment({ ...launch, env: { ...env, ...launch.env } })
  if (isStartedBy(launch, 'claude-acp') || isStartedBy(launch, 'claude-agent-acp')) {
    const { signal } = start
    signal?.throwIfAborted()
    // The start can be stopped while the question is open.
    await Promise.race([askAboutNewServers(start.cwd, known), ...(signal ? [once(signal, 'abort')] : [])])
  }
  // Gemini CLI has its own list of trusted folders, and asks about a folder only in a terminal. So it gets the answer that the
  // person gave Orvo.
  if (!known.GEMINI_CLI_TRUST_WORKSPACE && isTrusted(start.cwd)) env.GEMINI_CLI_TRUST_WORKSPACE = 'true'
  // Without this variable, the adapter has another model judge what Codex would ask the person.
  if (isStartedBy(launch, 'codex-acp') && !known.INITIAL_AGENT_MODE) {
    // Without the right to edit, the agent only writes a text, such as a commit message. Reading the settings would make the person
    // wait for nothing.
    const mayWrite = !start.off?.includes('edit')
    const mode = toCodexMode(mayWrite ? await readCodexSettings(launch, start) : null)
    if (mode) env.INITIAL_AGENT_MODE = mode
  }
  return { ...launch, env: { ...env, ...launch.env } }
}
