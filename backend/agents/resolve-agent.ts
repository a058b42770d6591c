import { isAbsolute } from 'node:path'
import { baseAgentId, BUILTIN_AGENTS, parseAgentProfileId } from '@shared/agent-ids.ts'
import type { AgentInfo } from '@shared/contract/agents.ts'
import { enabledRegistryAgentsOf } from '@shared/settings/agent-settings.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { missingUnpacker } from '@system/archives.ts'
import { findProgram, isProgram } from '@system/programs.ts'
import { unavailableMessage } from './agent-failure.ts'
import type { AgentLaunch } from './agent-process.ts'
import { type CatalogueAgent, type KnownAgent, listCatalogue } from './catalogue.ts'
import { askingForKey } from './key-prompt.ts'
import { hasNode, isFetched, noteStarted } from './node-packages.ts'
import { fetchProgram, programPath } from './registry/agent-programs.ts'
import { updateSwitches, type Way } from './registry/read-list.ts'
import { onFetched, registryStatus } from './registry/registry.ts'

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

const missingNpx = (minNode = 20): string | null =>
  findProgram('npx') && hasNode(minNode) ? null : `Node.js ${minNode} or later`
/** The Node.js that has to be installed before a known agent can run; null if the computer has it. */
export const missingNode = ({ npmPackage, minNode }: KnownAgent): string | null =>
  npmPackage ? missingNpx(minNode) : null
/** The program that has to be installed before an agent can be started in this way; null if the computer has it. */
function missingFor(way: Way, minNode: number | undefined): string | null {
  if (way.kind === 'archive') return missingUnpacker(new URL(way.address).pathname)
  if (way.kind === 'npx') return missingNpx(minNode)
  return findProgram('uvx') ? null : 'uv'
}

/** Chooses how to start an agent. Throws with the reason if that isn't possible on this computer. */
function chooseWay({ minNode, name }: CatalogueAgent, ways: readonly Way[]): Way {
  const way = ways.find(one => !missingFor(one, minNode)) ?? ways[0]
  if (!way) throw new Error(unavailableMessage('unsupported-platform', name, 'can’t run on this system.'))
  const missing = missingFor(way, minNode)
  if (!missing) return way
  throw new Error(
    unavailableMessage('binary-missing', name, `needs ${missing}. Install it, then start Orvo again.`),
  )
}
function launchCatalogue(agent: CatalogueAgent, { ompExecutablePath }: Settings): AgentLaunch {
  const { id, name, ways } = agent
  if (!ways) {
    const program = findProgram((id === 'omp' && ompExecutablePath) || agent.command!)
    if (!program)
      throw new Error(
        unavailableMessage(
          'binary-missing',
          name,
          'is not installed. Install it or set its path in Settings › Runtimes.',
        ),
      )
    return { id, name, program, args: agent.args!, env: {}, startMs: START_MS }
  }
  const way = chooseWay(agent, ways)
  const { args } = way
  const env = updateSwitches(way.env)
  if (way.kind === 'archive') {
    const fetch = (signal?: AbortSignal) => fetchProgram(agent, way, signal)
    const program = programPath(agent, way)
    return {
      id,
      name,
      program,
      args,
      env,
      startMs: START_MS,
      fetch,
      ...(!isProgram(program) && { onFetched }),
    }
  }
  const isHere = way.kind === 'npx' && isFetched(way.package)
  return {
    id,
    name,
    program: findProgram(way.kind)!,
    args: [...(way.kind === 'npx' ? NPX : []), way.package, ...args],
    env,
    startMs: isHere ? START_MS * 2 : FETCH_MS,
    // `uvx` doesn't tell whether it has a package already, so the end of a download can't be noticed.
    ...(way.kind === 'npx' &&
      !isHere && {
        onFetched() {
          noteStarted(way.package)
          onFetched()
        },
      }),
  }
}

/** Returns the command by which the person signs in to an agent. Null if the agent has none for this method. */
export function findSignInCommand(
  agentId: string,
  methodId: string,
): { program: string; args: string[] } | null {
  const agent = listCatalogue().find(({ id }) => id === baseAgentId(agentId))
  const args = agent?.signIn?.args[methodId]
  const way = agent?.ways?.[0]
  if (!args || way?.kind !== 'npx') return null
  const { keyMethod, program } = agent!.signIn!
  const npx = findProgram('npx') ?? 'npx'
  const all = [...NPX, ...(program ? ['-p', way.package, program] : [way.package]), ...args]
  return methodId === keyMethod ? askingForKey(npx, all) : { program: npx, args: all }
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
  const known = listCatalogue().find(({ id }) => id === base)
  const name = custom?.name ?? known?.name ?? agentId
  if (!custom && !known)
    throw new Error(
      registryStatus().state === 'fresh'
        ? unavailableMessage('unknown-agent', name, 'is not known.')
        : unavailableMessage(
            'registry-unreachable',
            name,
            'is not known yet, because the list of agents could not be read. Check the network, then try again.',
          ),
    )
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
  const launch = launchCatalogue(known!, settings)
  return { ...launch, id: agentId, env: { ...launch.env, ...enabled?.env, ...profileEnv }, triesDraft }
}

/** Returns why an agent can't run, for the page. */
function explain(error: unknown): AgentInfo['availability'] {
  const [, reason, ...detail] = (error as Error).message.split(':')
  return { state: 'unavailable', reason: reason!, detail: detail.join(':') }
}
const describe = ({
  authors,
  description,
  iconSvg,
  id,
  name,
  next,
  runtimeSkillsSupported,
  version,
}: CatalogueAgent): AgentInfo => ({
  id,
  name,
  description,
  authors,
  iconSvg,
  version,
  newVersion: next?.version,
  runtimeSkillsSupported,
})
const scripted = (): AgentInfo[] =>
  scriptedProgram()
    ? [{ id: SCRIPTED_ID, name: 'Scripted agent', description: 'Plays an agent without a model' }]
    : []

/** Lists all agents that can be added. Those that can't run here have the reason with them. */
export const listOfferedAgents = (): AgentInfo[] => [
  ...listCatalogue().map(agent => {
    try {
      if (agent.ways) chooseWay(agent, agent.ways)
      return describe(agent)
    } catch (error) {
      return { ...describe(agent), availability: explain(error) }
    }
  }),
  ...scripted(),
]

/** Lists the agents that the person uses. Those that can't run have the reason with them. */
export function listEnabledAgents(settings: Settings): AgentInfo[] {
  const { customAgents = [], disabledAgents = [], agentProfiles = [] } = settings
  const enabled = enabledRegistryAgentsOf(settings).map(({ id }) => baseAgentId(id))
  const found = [
    ...scripted(),
    ...listCatalogue()
      .filter(({ id }) => enabled.includes(id) || BUILTIN_AGENTS.some(agent => agent.id === id))
      .map(describe),
    ...customAgents.map(({ id, name, icon }): AgentInfo => ({ id, name, icon })),
  ]
  // Without the public list, an agent may not be known yet although the person uses it.
  const unknown = enabled.filter(id => !found.some(agent => agent.id === id)).map(id => ({ id, name: id }))
  const agents = [...found, ...unknown].filter(({ id }) => !disabledAgents.includes(id))
  const profiles = agentProfiles.flatMap(({ id, name }) => {
    const agent = agents.find(known => known.id === parseAgentProfileId(id).base)
    return agent ? [{ ...agent, id, name: `${agent.name} (${name})` }] : []
  })
  return [...agents, ...profiles].map(agent => {
    try {
      const { env, fetch, name, onFetched, program } = resolveAgent(settings, agent.id)
      // Checks if the agent's program exists, where that is possible. A relative path depends on the thread's folder, and an
      // agent with a PATH of its own may find another program.
      const isKnowable = isAbsolute(program) || (!/[/\\]/.test(program) && !env.PATH)
      if (isKnowable && !fetch && !findProgram(program))
        throw new Error(
          unavailableMessage(
            'binary-missing',
            name,
            `needs the program "${program}", which was not found. Install it or check its command in Settings › Runtimes.`,
          ),
        )
      return onFetched ? { ...agent, isFetched: false } : agent
    } catch (error) {
      return { ...agent, availability: explain(error) }
    }
  })
}
