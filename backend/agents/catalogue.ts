import { listedAgents, takenAgents } from './registry/registry.ts'
import type { ListedAgent, Way } from './registry/read-list.ts'

/** An agent program that Orvo knows without asking a network. */
export interface KnownAgent {
  id: string
  name: string
  description: string
  version: string
  /**
   * The npm package that contains the agent. It is started in exactly this version. Missing if the person has to install the
   * agent.
   */
  npmPackage?: string
  /** The oldest version of Node.js that can run the package. */
  minNode?: number
  args: string[]
  /**
   * Sign-in in a terminal, for agents whose protocol has none. `program` is a program of the agent's package (by default the agent
   * itself), and `args` has its arguments for each sign-in method. `keyMethod` is the method whose program reads an API key from a
   * pipe.
   */
  signIn?: { program?: string; args: Record<string, string[]>; keyMethod?: string }
  /** True if the agent can be started without the skills that it finds by itself. */
  runtimeSkillsSupported?: true
  /** Program by which Orvo sees that the person uses the agent already: it is installed then. */
  command: string
}

export const KNOWN_AGENTS: readonly KnownAgent[] = [
  {
    id: 'claude-acp',
    name: 'Claude Code',
    description: "Anthropic's coding agent",
    version: '0.101.0',
    npmPackage: '@agentclientprotocol/claude-agent-acp',
    minNode: 22,
    args: [],
    runtimeSkillsSupported: true,
    command: 'claude',
  },
  {
    id: 'codex-acp',
    name: 'Codex',
    description: "OpenAI's coding agent",
    version: '2.13.0',
    npmPackage: '@agentclientprotocol/codex-acp',
    args: [],
    signIn: {
      program: 'codex',
      args: {
        'chat-gpt': ['login'],
        'chat-gpt-device-code': ['login', '--device-auth'],
        'api-key': ['login', '--with-api-key'],
      },
      keyMethod: 'api-key',
    },
    command: 'codex',
  },
  {
    id: 'gemini',
    name: 'Gemini CLI',
    description: "Google's coding agent",
    version: '0.61.0',
    npmPackage: '@google/gemini-cli',
    args: ['--acp'],
    // Gemini asks in the terminal how to sign in, so no method needs arguments.
    signIn: { args: { 'oauth-personal': [], 'gemini-api-key': [], 'vertex-ai': [] } },
    command: 'gemini',
  },
  {
    id: 'github-copilot-cli',
    name: 'GitHub Copilot',
    description: "GitHub's coding agent",
    version: '1.0.102',
    npmPackage: '@github/copilot',
    args: ['--acp'],
    command: 'copilot',
  },
  {
    id: 'omp',
    name: 'Oh My Pi',
    description: 'An open coding agent for the terminal',
    version: '18.3.4',
    args: ['acp'],
    command: 'omp',
  },
]

/**
 * Stands in `ASKING_MODES` for an agent without such a permission mode: when it asks is written in its own configuration, which
 * it reads at its start.
 */
export const ASKS_BY_RULES = 'by-rules'
/**
 * Permission mode in which each agent asks the person before it changes anything, by the name that the agent's program reports.
 * Modes with the same name differ too much to guess: the "ask" of one agent only answers questions, and the "default" of another
 * changes files unasked. So agents that aren't listed here can't promise to ask.
 */
const ASKING_MODES: Readonly<Record<string, string>> = {
  '@agentclientprotocol/claude-agent-acp': 'default',
  '@agentclientprotocol/codex-acp': 'read-only',
  '@factory/cli': 'normal',
  Copilot: 'https://agentclientprotocol.com/protocol/session-modes#agent',
  'gemini-cli': 'default',
  OpenCode: ASKS_BY_RULES,
  'qwen-code': 'default',
  'scripted-agent': 'ask',
}
export const findAskingMode = (programName: string | undefined): string | undefined =>
  programName !== undefined && Object.hasOwn(ASKING_MODES, programName)
    ? ASKING_MODES[programName]
    : undefined

/**
 * Agents that follow a new permission mode even within a turn, by the name that the agent's program reports. Others, such as Codex,
 * finish the turn in the mode in which it began.
 */
const CHANGE_MODE_WITHIN_TURN = new Set([
  '@agentclientprotocol/claude-agent-acp',
  'Copilot',
  'gemini-cli',
  'scripted-agent',
])
export const changesModeWithinTurn = (programName: string | undefined): boolean =>
  CHANGE_MODE_WITHIN_TURN.has(programName ?? '')

/** An agent that can be added: a known one, or one of the public list. */
export interface CatalogueAgent
  extends Omit<KnownAgent, 'args' | 'command' | 'npmPackage'>, Partial<Pick<KnownAgent, 'args' | 'command'>> {
  authors?: string[]
  iconSvg?: string | null
  /** The ways to start the agent here. Missing if the person has to install `command`, empty if it can't run on this system. */
  ways?: Way[]
  /** The agent as the public list has it now, if that is a newer version. */
  next?: ListedAgent
}

const isNewer = (one: ListedAgent | undefined, { version }: { version: string }): one is ListedAgent =>
  !!one && one.version.localeCompare(version, 'en', { numeric: true }) > 0

/**
 * Returns the list's entry for a known agent, with the version of its package. Undefined if the list names another package. Nothing
 * else of the entry says how the agent is started.
 */
function sameAgent({ npmPackage }: KnownAgent, listed: ListedAgent | undefined): ListedAgent | undefined {
  const start = `${npmPackage}@`
  for (const way of listed?.ways ?? [])
    if (way.kind === 'npx' && way.package.startsWith(start))
      return { ...listed!, version: way.package.slice(start.length) }
  return undefined
}
function describeKnown(
  known: KnownAgent,
  listed: ListedAgent | undefined,
  taken: ListedAgent | undefined,
): CatalogueAgent {
  const { args, npmPackage } = known
  const [now, next] = [sameAgent(known, taken), sameAgent(known, listed)]
  // A newer Orvo may know a newer version than the one that the person once took.
  const version = isNewer(now, known) ? now.version : known.version
  const ways: Way[] | undefined = npmPackage
    ? [{ kind: 'npx', package: `${npmPackage}@${version}`, args, env: {} }]
    : undefined
  const agent = { ...known, version, ways }
  const { authors, iconSvg } = listed ?? {}
  return { ...agent, authors, iconSvg, next: isNewer(next, agent) ? next : undefined }
}

export const isKnownAgent = (id: string): boolean => KNOWN_AGENTS.some(known => known.id === id)

/** Lists the known agents, and after them those of the public list. Agents in use stay even if the list drops them. */
export function listCatalogue(): CatalogueAgent[] {
  const byId = (agents: readonly ListedAgent[]) => new Map(agents.map(agent => [agent.id, agent]))
  const [listed, taken] = [byId(listedAgents()), byId(takenAgents())]
  const others = [...new Map([...listed, ...taken]).values()].filter(({ id }) => !isKnownAgent(id))
  return [
    ...KNOWN_AGENTS.map(known => describeKnown(known, listed.get(known.id), taken.get(known.id))),
    ...others.map((agent): CatalogueAgent => {
      const now = listed.get(agent.id)
      return { ...agent, iconSvg: (now ?? agent).iconSvg, next: isNewer(now, agent) ? now : undefined }
    }),
  ]
}
