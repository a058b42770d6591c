import type { AgentRegistryStatus } from '@shared/contract/agents.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { Backend } from '../../service.ts'
import { type ListedAgent, readList } from './read-list.ts'

/** Address of the public list of agents. Tests name another one, so that they never ask the real one. */
const listAddress = () =>
  process.env.ORVO_AGENT_REGISTRY || 'https://cdn.agentclientprotocol.com/registry/v1/latest/registry.json'
const TIMEOUT_MS = 30_000
const MAX_ICON = 50_000

const KIND = 'agent-registry'
let backend: Pick<Backend, 'database'> | undefined
let status: AgentRegistryStatus = { state: 'fresh' }

/** Tells where the copy of the list is kept. Before that, the list is empty. */
export function openRegistry(opened: Pick<Backend, 'database'>): void {
  backend = opened
}
export const registryStatus = (): AgentRegistryStatus => status

/** The public list of agents as it was last read, with its icons. */
export const listedAgents = (): ListedAgent[] =>
  backend?.database.documents.get<ListedAgent[]>(KIND, 'list') ?? []
/** The versions of agents that the person uses. Newer ones in the list are only offered. */
export const takenAgents = (): ListedAgent[] =>
  backend?.database.documents.get<ListedAgent[]>(KIND, 'taken') ?? []

async function read(address: string): Promise<string> {
  const response = await fetch(address, { signal: AbortSignal.timeout(TIMEOUT_MS) })
  if (!response.ok) throw new Error(`The server answered with ${response.status}.`)
  return await response.text()
}
/** Adds an agent's icon. It is only fetched anew with each version. */
async function withIcon(agent: ListedAgent, known: ListedAgent | undefined): Promise<ListedAgent> {
  const { iconAddress, version } = agent
  if (!iconAddress) return agent
  if (known?.iconSvg && known.iconAddress === iconAddress && known.version === version)
    return { ...agent, iconSvg: known.iconSvg }
  const text = await read(iconAddress).catch(() => '')
  return { ...agent, iconSvg: text.includes('<svg') && text.length < MAX_ICON ? text : null }
}

/** Reads the list anew. If that fails, the copy stays in use, and the status says so. */
export async function refreshRegistry(): Promise<void> {
  const before = listedAgents()
  try {
    const address = listAddress()
    const agents = readList(await read(address), address)
    const known = new Map(before.map(agent => [agent.id, agent]))
    const list = await Promise.all(agents.map(agent => withIcon(agent, known.get(agent.id))))
    backend?.database.documents.put(KIND, 'list', list)
    status = { state: 'fresh' }
  } catch (error) {
    status = { state: before.length ? 'stale' : 'unavailable', error: toErrorMessage(error) }
  }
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
