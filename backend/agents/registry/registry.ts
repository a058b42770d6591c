import type { AgentRegistryStatus } from '@shared/contract/agents.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { Backend } from '../../service.ts'
import { fetchText } from './fetch-limited.ts'
import { type ListedAgent, readList } from './read-list.ts'

/** Address of the public list of agents. Tests name another one, so that they never ask the real one. */
const listAddress = () =>
  process.env.ORVO_AGENT_REGISTRY || 'https://cdn.agentclientprotocol.com/registry/v1/latest/registry.json'
/** The list has 40 agents in 40,000 bytes. */
const MAX_LIST = 2_000_000
const MAX_ICON = 50_000

const KIND = 'agent-registry'
let backend: Pick<Backend, 'database'> | undefined
/** Tells pages that agents have changed. */
let tell = () => {}
let status: AgentRegistryStatus = { state: 'fresh' }

/** Sets the database in which the list is stored. Before that, the list is empty. */
export function openRegistry(opened: Pick<Backend, 'database'>, onChange: () => void): void {
  backend = opened
  tell = onChange
}
/** Notes that an agent's program has arrived on this computer. */
export const onFetched = (): void => tell()
export const registryStatus = (): AgentRegistryStatus => status

/** The public list of agents as it was last read, with its icons. */
export const listedAgents = (): ListedAgent[] =>
  backend?.database.documents.get<ListedAgent[]>(KIND, 'list') ?? []
/** The versions of agents that the person uses. Newer ones in the list are only offered. */
export const takenAgents = (): ListedAgent[] =>
  backend?.database.documents.get<ListedAgent[]>(KIND, 'taken') ?? []

/** Reads the list anew. If that fails, the copy stays in use, and the status says so. `fetchIcons` adds new icons later. */
export async function refreshRegistry(): Promise<void> {
  const before = listedAgents()
  try {
    const address = listAddress()
    const agents = readList(await fetchText(address, MAX_LIST), address)
    const known = new Map(before.map(agent => [agent.id, agent]))
    const list = agents.map(agent => {
      const { iconAddress, iconSvg, version } = known.get(agent.id) ?? {}
      // An agent's icon is only fetched anew with each version.
      const isSame = iconAddress === agent.iconAddress && version === agent.version
      return isSame ? { ...agent, iconSvg: iconSvg ?? null } : agent
    })
    backend?.database.documents.put(KIND, 'list', list)
    status = { state: 'fresh' }
  } catch (error) {
    status = { state: before.length ? 'stale' : 'unavailable', error: toErrorMessage(error) }
  }
}
/** Fetches the icons that the list lacks. Returns if there are any new ones. */
export async function fetchIcons(): Promise<boolean> {
  const fetched = new Map<string, string>()
  const fetchIcon = async (address: string) => {
    const text = await fetchText(address, MAX_ICON).catch(() => '')
    if (text.includes('<svg')) fetched.set(address, text)
  }
  const wanted = listedAgents().flatMap(({ iconAddress, iconSvg }) => (iconSvg ? [] : (iconAddress ?? [])))
  await Promise.all([...new Set(wanted)].map(fetchIcon))
  if (!fetched.size) return false
  // Reads the list again, because it may have changed meanwhile.
  const list = listedAgents().map(agent => ({
    ...agent,
    iconSvg: agent.iconSvg ?? fetched.get(agent.iconAddress ?? '') ?? null,
  }))
  backend?.database.documents.put(KIND, 'list', list)
  return true
}

/** Keeps the versions of agents that the person uses, and takes the present one of each that was added. */
export function keepVersions(isUsed: (id: string) => boolean, isKnown: (id: string) => boolean): void {
  const taken = takenAgents()
  const added = listedAgents().filter(({ id }) => !isKnown(id) && !taken.some(agent => agent.id === id))
  const next = [...taken, ...added].filter(({ id }) => isUsed(id))
  if (next.length !== taken.length || next.some((agent, index) => agent.id !== taken[index]!.id))
    backend?.database.documents.put(KIND, 'taken', next)
}
export function takeVersion(agent: ListedAgent): void {
  const others = takenAgents().filter(({ id }) => id !== agent.id)
  backend?.database.documents.put(KIND, 'taken', [...others, agent])
}
