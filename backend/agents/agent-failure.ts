import { toLimitError } from '@shared/ai/usage-limit.ts'
import { AgentRefusal, AUTH_REQUIRED } from './agent-connection.ts'
import type { AgentLaunch } from './agent-process.ts'
import { readLimitReset } from './usage-limit.ts'

/** Why an agent can't be started on this computer. The page has a text for each reason. */
export type UnavailableReason =
  | 'registry-unreachable'
  | 'unknown-agent'
  | 'unsupported-platform'
  | 'not-enabled'
  | 'binary-missing'

export const unavailableMessage = (reason: UnavailableReason, name: string, text: string): string =>
  `agent-unavailable:${reason}:Agent "${name}" ${text}`

/** Thrown when the agent's process has ended, or was ended because it broke the protocol. */
export class AgentEnded extends Error {}

const GO_ON = 'Your next prompt starts it again. Everything written so far is kept.'

const MAX_REASON = 300
/** Finds the line that best explains why a program failed, in what it printed before. Colours and stack traces are left out. */
function lastErrorLine(errors: string): string {
  const lines = errors
    .replace(/\x1b\[[\d;]*[A-Za-z]/g, '')
    .split('\n')
    .map(line => line.trim())
    .filter(line => line && !/^(at |npm error A complete log|Node\.js v)/.test(line))
  const telling = lines.findLast(line => /error|not found|cannot|can't|failed|unable/i.test(line))
  return (telling ?? lines.at(-1) ?? '').slice(0, MAX_REASON)
}
/** Returns the message for an agent that failed to start. Nothing is lost, but sending the prompt again may not help. */
export function startFailureMessage({ name }: AgentLaunch, what: string, errors: string): string {
  const reason = lastErrorLine(errors)
  const isOffline = /ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ENETUNREACH|network/i.test(errors)
  const advice = isOffline
    ? 'It has to be fetched once: check the network, then try again.'
    : 'Try again once this is mended.'
  return `${name} could not be started: it ${what}.${reason ? ` It said: "${reason}".` : ''} ${advice}`
}

export const endedMessage = ({ name }: AgentLaunch, what: string): string => `${name} ${what}. ${GO_ON}`

/** Tells if the person has to sign in first. Some agents say so only in the error's text. */
const needsSignIn = ({ code, message }: AgentRefusal) =>
  code === AUTH_REQUIRED || /\/login\b|\bnot (logged|signed) in\b/i.test(message)

/** Returns the message that a thread shows for an error: what happened, and what to do next. */
export function describeAgentFailure(launch: AgentLaunch, error: unknown): string {
  const { message, code, syscall } = error as NodeJS.ErrnoException
  if (error instanceof AgentRefusal) {
    if (needsSignIn(error)) return `agent-auth-required:${launch.id}:${message}`
    const resetsAtMs = readLimitReset(error)
    const failure = `${launch.name} could not finish: ${message.replace(/[.?!]?$/, end => end || '.')}`
    return resetsAtMs ? toLimitError(resetsAtMs, failure) : `${failure} Try again.`
  }
  if (code === 'ENOENT')
    return unavailableMessage(
      'binary-missing',
      launch.name,
      'could not be started: its program was not found. Install it or check its command in Settings › Runtimes.',
    )
  if (code === 'EACCES')
    return unavailableMessage(
      'binary-missing',
      launch.name,
      'could not be started: its program may not be run. Check its access rights, or its command in Settings › Runtimes.',
    )
  if (syscall?.startsWith('spawn'))
    return `${launch.name} could not be started: ${message}. Try again once this is mended.`
  if (error instanceof TypeError)
    return `${launch.name} gave an answer that could not be understood. Update it, or choose another agent.`
  return message
}
