import { AgentRefusal, AUTH_REQUIRED } from './agent-connection.ts'
import type { AgentLaunch } from './agent-process.ts'

/** Why an agent can't run here; the page has a sentence for each reason. */
export type UnavailableReason =
  | 'registry-unreachable'
  | 'unknown-agent'
  | 'unsupported-platform'
  | 'not-enabled'
  | 'binary-missing'

export const unavailableMessage = (reason: UnavailableReason, name: string, text: string): string =>
  `agent-unavailable:${reason}:Agent "${name}" ${text}`

/** An agent's process is gone, or we ended it because it could no longer be relied on. */
export class AgentEnded extends Error {}

const GO_ON = 'Everything written so far is kept. Send a prompt to start it again and go on.'

export const endedMessage = ({ name }: AgentLaunch, what: string): string => `${name} ${what}. ${GO_ON}`

/** What a thread shows of a failure: what happened and what to do next. */
export function describeAgentFailure(launch: AgentLaunch, error: unknown): string {
  const { message, code } = error as Error & { code?: unknown }
  if (error instanceof AgentRefusal)
    return error.code === AUTH_REQUIRED
      ? `agent-auth-required:${launch.id}:${message}`
      : `${launch.name} could not finish: ${message.replace(/\.?$/, '.')} Send the prompt again to retry.`
  if (code === 'ENOENT')
    return unavailableMessage(
      'binary-missing',
      launch.name,
      'could not be started: its program was not found. Install it or check its command in Settings › AI.',
    )
  return message
}
