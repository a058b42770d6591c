import { isAbsolute } from 'node:path'
import { baseAgentId, BUILTIN_AGENTS, parseAgentProfileId } from '@shared/agent-ids.ts'
import type { AgentInfo } from '@shared/contract/agents.ts'
import { enabledRegistryAgentsOf } from '@shared/settings/agent-settings.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { findProgram } from '@system/programs.ts'
import { unavailableMessage } from './agent-failure.ts'
import type { AgentLaunch } from './agent-process.ts'
import { KNOWN_AGENTS, type KnownAgent } from './catalogue.ts'
import { hasNode, isFetched } from './node-packages.ts'

type Settings = Partial<AppSettings>

/** Agents that support the draft of the protocol's next version. */
const KNOW_DRAFT = new Set(['claude-acp', 'codex-acp'])
const START_MS = 30_000
/** How long the first start may take. It downloads the agent's package, which may have 200 MB. */
const FETCH_MS = 30 * 60_000
/** Options for npx. Without the first, it asks the registry at every start, which takes over a minute without a network. */
const NPX = ['--prefer-offline', '--yes']

/** Id of an agent for tests and demonstrations. It is only available if its program is named in the environment. */
const SCRIPTED_ID = 'scripted'
const scriptedProgram = () => process.env.ORVO_SCRIPTED_AGENT
const scriptedEnvironment = () =>
  Object.fromEntries(
    Object.entries(process.env).filter((entry): entry is [string, string] =>
      entry[0].startsWith('ORVO_SCRIPTED_'),
    ),
  )

/** The Node.js that has to be installed before an agent can run; null if the computer has it. */
export function missingNode({ npmPackage, minNode = 20 }: KnownAgent): string | null {
  if (!npmPackage || (findProgram('npx') && hasNode(minNode))) return null
  return `Node.js ${minNode} or later`
}

function launchKnown(agent: KnownAgent, { ompExecutablePath }: Settings): Omit<AgentLaunch, 'env'> {
  const { id, name, args, npmPackage, version } = agent
  if (npmPackage) {
    const missing = missingNode(agent)
    if (missing)
      throw new Error(
        unavailableMessage('binary-missing', name, `needs ${missing}. Install it, then start Orvo again.`),
      )
    const program = findProgram('npx')!
    const startMs = isFetched(npmPackage, version) ? START_MS * 2 : FETCH_MS
    return { id, name, program, args: [...NPX, `${npmPackage}@${version}`, ...args], startMs }
  }
  const program = findProgram((id === 'omp' && ompExecutablePath) || agent.command)
  if (!program)
    throw new Error(
      unavailableMessage(
        'binary-missing',
        name,
        'is not installed. Install it or set its path in Settings › Runtimes.',
      ),
    )
  return { id, name, program, args, startMs: START_MS }
}

/** Returns the command by which the person signs in to an agent. Null if the agent has none for this method. */
export function findSignInCommand(agentId: string, methodId: string): string[] | null {
  const known = KNOWN_AGENTS.find(({ id }) => id === baseAgentId(agentId))
  const args = known?.signIn?.args[methodId]
  if (!args || !known.npmPackage) return null
  const spec = `${known.npmPackage}@${known.version}`
  const { program } = known.signIn!
  return [...NPX, ...(program ? ['-p', spec, program] : [spec]), ...args]
}

/** Returns how to start an agent. Throws with the reason if it can't run or is turned off. */
export function resolveAgent(settings: Settings, agentId: string): AgentLaunch {
  const { base, profile } = parseAgentProfileId(agentId)
  const { customAgents = [], disabledAgents = [], agentProfiles = [] } = settings
  const profileEnv = profile ? agentProfiles.find(({ id }) => id === agentId)?.env : undefined
  const program = scriptedProgram()
  if (base === SCRIPTED_ID && program) {
    const env = { ...scriptedEnvironment(), ...profileEnv }
    return { id: agentId, name: 'Scripted agent', program, args: [], env, startMs: START_MS }
  }

  const custom = customAgents.find(({ id }) => id === base)
  const known = KNOWN_AGENTS.find(({ id }) => id === base)
  const name = custom?.name ?? known?.name ?? agentId
  if (!custom && !known) throw new Error(unavailableMessage('unknown-agent', name, 'is not known.'))
  const enabled = enabledRegistryAgentsOf(settings).find(({ id }) => id === base)
  const isBuiltin = BUILTIN_AGENTS.some(({ id }) => id === base)
  if (disabledAgents.includes(base) || (!custom && !enabled && !isBuiltin))
    throw new Error(unavailableMessage('not-enabled', name, 'is not enabled. Turn it on in Settings › AI.'))
  const triesDraft = settings.acpV2 === true && KNOW_DRAFT.has(base)
  if (custom) {
    const { command, args, env } = custom
    const all = { ...env, ...profileEnv }
    return { id: agentId, name, program: command, args, env: all, startMs: START_MS, triesDraft }
  }
  const env = { ...enabled?.env, ...profileEnv }
  return { ...launchKnown(known!, settings), id: agentId, env, triesDraft }
}

const describe = ({ id, name, description, version, runtimeSkillsSupported }: KnownAgent): AgentInfo => ({
  id,
  name,
  description,
  version,
  runtimeSkillsSupported,
})
const scripted = (): AgentInfo[] =>
  scriptedProgram()
    ? [{ id: SCRIPTED_ID, name: 'Scripted agent', description: 'Plays an agent without a model' }]
    : []

export const listKnownAgents = (): AgentInfo[] => [...KNOWN_AGENTS.map(describe), ...scripted()]

/** Lists the agents that the person uses. Those that can't run have the reason with them. */
export function listEnabledAgents(settings: Settings): AgentInfo[] {
  const { customAgents = [], disabledAgents = [], agentProfiles = [] } = settings
  const enabled = new Set(enabledRegistryAgentsOf(settings).map(({ id }) => id))
  const agents = [
    ...scripted(),
    ...KNOWN_AGENTS.filter(({ id }) => enabled.has(id) || BUILTIN_AGENTS.some(agent => agent.id === id)).map(
      describe,
    ),
    ...customAgents.map(({ id, name, icon }): AgentInfo => ({ id, name, icon })),
  ].filter(({ id }) => !disabledAgents.includes(id))
  const profiles = agentProfiles.flatMap(({ id, name }) => {
    const agent = agents.find(known => known.id === parseAgentProfileId(id).base)
    return agent ? [{ ...agent, id, name: `${agent.name} (${name})` }] : []
  })
  return [...agents, ...profiles].map(agent => {
    try {
      const { env, name, program } = resolveAgent(settings, agent.id)
      // Checks if the agent's program exists, where that is possible. A relative path depends on the thread's folder, and an
      // agent with a PATH of its own may find another program.
      const isKnowable = isAbsolute(program) || (!/[/\\]/.test(program) && !env.PATH)
      if (isKnowable && !findProgram(program))
        throw new Error(
          unavailableMessage(
            'binary-missing',
            name,
            `needs the program "${program}", which was not found. Install it or check its command in Settings › Runtimes.`,
          ),
        )
      return agent
    } catch (error) {
      const [, reason, ...detail] = (error as Error).message.split(':')
      return { ...agent, availability: { state: 'unavailable', reason: reason!, detail: detail.join(':') } }
    }
  })
}
