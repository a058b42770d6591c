import type { Command } from './define.ts'

export interface AgentInfo {
  id: string
  name: string
  description?: string
  authors?: string[]
  version?: string
  /** A newer version in the public list. It is only used once the person has chosen it. */
  newVersion?: string
  icon?: string | null
  iconSvg?: string | null
  runtimeSkillsSupported?: boolean
  /** False if the agent's program is only fetched with its first start. */
  isFetched?: boolean
  /** Why the agent can't run here; missing if it can. */
  availability?: {
    state: 'available' | 'unavailable'
    reason?: string
    /** A sentence that says what is missing. */
    detail?: string
  }
}
export interface AgentRegistryStatus {
  /** "stale" means that an old copy is used because the registry can't be reached. */
  state: 'fresh' | 'stale' | 'unavailable'
  error?: string
}
export interface AgentCatalogReply {
  agents: AgentInfo[]
  registry: AgentRegistryStatus
}

export interface AgentAuthStatus {
  /** "none" means signed out; all others mean signed in. */
  kind: string
  label?: string
  updatedAtMs: number
}
export interface AgentAuthMethod {
  id: string
  name: string
  /** "terminal" for a command that the person runs. */
  kind: string
}
export interface AgentAuthProbe {
  methods: AgentAuthMethod[]
  supportsStatus: boolean
  probedAtMs: number
  status: AgentAuthStatus | null
}
export interface AgentAuthChange extends Partial<Omit<AgentAuthProbe, 'status'>> {
  /** The agent's id, without the suffix that names one of its sign-ins. */
  agentId: string
  status: AgentAuthStatus | null
  probeAgentId?: string
  loginResult?: string
  error?: string
}

export interface AgentDetection {
  agentId: string
  /** True if the agent's own program is installed, so that the person probably uses the agent already. */
  found: boolean
  /** The version of Node.js that the agent needs, such as "Node.js 22 or later", if this computer lacks it. */
  missingNode?: string | null
}

export interface AgentTerminalLogin {
  label: string
  cwd: string
  program: string
  args: string[]
  env: Record<string, string>
}

export interface AgentsCommands {
  get_available_agents: Command<null, AgentCatalogReply>
  get_registry_agents: Command<null, AgentCatalogReply>
  refresh_registry: Command<null, AgentCatalogReply>
  /** Uses an agent in the newer version of the public list from now on. */
  update_registry_agent: Command<{ agentId: string }, null>
  get_agent_auth_statuses: Command<null, Record<string, AgentAuthStatus>>
  probe_agent_auth: Command<{ agentId: string }, AgentAuthProbe>
  prepare_agent_terminal_login: Command<{ agentId: string; methodId: string }, AgentTerminalLogin>
  detect_agent_clis: Command<null, AgentDetection[]>
}

export interface AgentsEvents {
  'agent-auth:changed': AgentAuthChange
  'ai-agents:registry-refreshed': AgentCatalogReply | null
}
