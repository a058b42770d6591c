import { DEFAULT_AGENT_ID, isBuiltinAgentId } from '../agent-ids.ts'

type TextMap = Record<string, string>

export interface CustomAgent {
  id: string
  name: string
  command: string
  args: string[]
  env: TextMap
  icon: string | null
}
export interface RegistryAgentSelection {
  id: string
  env: TextMap
}
/** The enabled agents of the catalogue. If the person never chose any, only the one for new threads is enabled. */
export function enabledRegistryAgentsOf(settings: {
  enabledRegistryAgents?: RegistryAgentSelection[]
  defaultAiProvider?: string | null
}): RegistryAgentSelection[] {
  const { defaultAiProvider, enabledRegistryAgents } = settings
  if (Array.isArray(enabledRegistryAgents)) return enabledRegistryAgents
  const id = defaultAiProvider || DEFAULT_AGENT_ID
  return isBuiltinAgentId(id) ? [] : [{ id, env: {} }]
}
/** An additional sign-in of an agent. `id` consists of the agent's id, "#" and a short name. */
export interface AgentProfile {
  id: string
  name: string
  env: TextMap
}

/** `env` and `headers` may contain secrets. */
export type McpTransport =
  | { kind: 'stdio'; command: string; args: string[]; env: TextMap }
  | { kind: 'http'; url: string; headers: TextMap }
export interface McpServer {
  id: string
  name: string
  /** Limits the server to one project. */
  projectId?: string
  transport: McpTransport
}

export interface GlobalVariable {
  id: string
  name: string
  description: string
  value: unknown
}

export const REMOTE_CONTROL_PERMISSIONS = [
  'allowTerminals',
  'allowScripts',
  'allowAiSessions',
  'allowAiGrantPermissions',
  'allowAppAiAssistant',
  'allowGitMutations',
  'allowProjectManagement',
  'allowLibraryManagement',
  'allowAutomationManagement',
  'allowAutomationFire',
  'allowTaskRead',
  'allowTaskWrite',
  'allowTaskWorkflow',
  'allowDiskCleanup',
] as const
export type RemoteControlPermissions = Record<(typeof REMOTE_CONTROL_PERMISSIONS)[number], boolean>
