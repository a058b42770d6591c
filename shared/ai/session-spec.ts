import type { AiMode } from '../ai-modes.ts'
import type { AiSession, AiSessionPurpose } from './session-records.ts'

/** The page's description of a session to create. */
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
  /** "agent-default" leaves the choice to the agent. */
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

/** A thread's settings in the composer, which one page sends to the others. */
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
