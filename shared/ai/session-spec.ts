import type { AiMode } from '../ai-modes.ts'
import type { AiSession, AiSessionPurpose } from './session-records.ts'

/** How the page describes a session that the backend shall make. */
export interface AiSessionSpec {
  agentId: string
  cwd: string
  threadId: string
  label: string
  projectRootPath?: string | null
  target?: AiSession['target']
  mode?: AiMode
  maxTurns?: number | null
  systemPrompt?: string | null
  model?: string | null
  effort?: string | null
  speed?: string | null
  /** "agent-default" leaves it to the agent. */
  permissionMode?: string | null
  extendedContext?: boolean
  purpose?: AiSessionPurpose
}

export interface AiSessionSettingsUpdate {
  provider?: string
  model?: string | null
  effort?: string | null
  speed?: string | null
  mode?: AiMode
  permissionMode?: string | null
  extendedContext?: boolean
}

/** The composer settings of a thread, as one window tells them to the others. */
export interface AiPromptState {
  provider: string
  cwd: string
  projectRootPath: string | null
  target: AiSession['target']
  threadId: string
  model: string | null
  effort: string | null
  speed: string | null
  mode: AiMode
  permissionMode: string | null
  extendedContext: boolean
}
