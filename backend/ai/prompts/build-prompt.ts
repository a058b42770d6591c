import type { ContentBlock } from '@agentclientprotocol/sdk'
import type { AvailableCommand } from '@shared/ai/agent-options.ts'
import type { AttachmentPayload, PaneContext } from '@shared/ai/prompt-records.ts'
import type { AiTurn } from '@shared/ai/session-records.ts'
import type { AgentSession } from '../../agents/agent-session.ts'
import { findPlanOption } from '../../agents/config-options.ts'
import { requireInRepository } from '../../resolve-inside.ts'
import { turnText } from '../read-view.ts'
import { attachmentBlocks } from './attachment-blocks.ts'

const MAX_HISTORY = 100_000
/** Longer messages are shortened in the middle, so that a pasted log doesn't displace all that was said before it. */
const MAX_MESSAGE = 20_000

function shorten(text: string): string {
  const half = MAX_MESSAGE / 2
  const removed = text.length - MAX_MESSAGE
  return removed > 0 ? `${text.slice(0, half)}\n(${removed} characters left out)\n${text.slice(-half)}` : text
}
function describeTurn(turn: AiTurn): string {
  const files = turn.items.flatMap(item =>
    item.kind === 'attachment' ? `(Attached: ${item.attachment.path ?? item.attachment.name})` : [],
  )
  const text = [shorten(turnText(turn)), ...files].filter(Boolean).join('\n')
  return text || (turn.stopped ? '(You were stopped before you said anything.)' : '')
}
/** Returns the end of a conversation as text. An agent gets it when its session can't load the conversation. */
export function describeHistory(turns: readonly AiTurn[]): string {
  const parts: string[] = []
  let left = MAX_HISTORY
  for (const turn of turns.toReversed()) {
    const text = describeTurn(turn)
    if (!text) continue
    left -= text.length
    if (left < 0) {
      parts.push('(The beginning of the conversation is left out.)')
      break
    }
    parts.push(`${turn.role === 'user' ? 'Person' : 'You'}: ${text}`)
  }
  return parts.toReversed().join('\n\n')
}

export interface PromptParts {
  text: string
  /** True if the text calls a command of the agent. Then `notes` and `history` are left out, and have to wait for the next prompt. */
  isCommand?: boolean
  attachments: readonly AttachmentPayload[]
  contexts: readonly PaneContext[]
  mode: 'agent' | 'plan'
  /** Texts for the agent that are sent before the prompt, each as a block of its own. */
  notes: readonly string[]
  /** Earlier turns that the agent's session doesn't know. */
  history: readonly AiTurn[]
}

/**
 * Tells if a text calls a command of the agent, such as "/review". `known` is empty as long as the agent hasn't listed its commands,
 * which some do only after the first prompt.
 */
export function isCommand(text: string, known: readonly AvailableCommand[]): boolean {
  const name = /^\s*\/(\S+)/.exec(text)?.[1]
  if (!name) return false
  return known.length ? known.some(command => command.name.replace(/^\//, '') === name) : !name.includes('/')
}

const PLAN_ONLY = 'Only plan: look around, but change nothing. Answer with the plan.'
// Only `detail` names a file with its folder, the side of a diff and the commit. The label is a short text for the person.
const quote = ({ detail, label, text }: PaneContext) => `${detail || label}:\n\n${text}`

/**
 * Builds the blocks of a prompt. The person's own text comes last. A command is one block, with all that belongs to it: some agents
 * look for it in the first block and others in the last, and take any other text for the model.
 */
export async function buildPrompt(session: AgentSession, parts: PromptParts): Promise<ContentBlock[]> {
  const { attachments, contexts, mode, text } = parts
  const plan = mode === 'plan' && !findPlanOption(session.options.list) ? [PLAN_ONLY] : []
  if (parts.isCommand) {
    const files = attachments.flatMap(({ name, path }) => {
      if (path) requireInRepository(path)
      return path ? [`Attached: ${name}, stored at ${path}`] : []
    })
    return [{ type: 'text', text: [text.trim(), ...files, ...contexts.map(quote), ...plan].join('\n\n') }]
  }
  const history = describeHistory(parts.history)
  const notes = [
    ...parts.notes,
    ...(history ? [`What was said in this conversation before:\n\n${history}`] : []),
    ...contexts.map(quote),
    ...plan,
  ]
  const { promptCapabilities } = session
  const files = await Promise.all(attachments.map(file => attachmentBlocks(file, promptCapabilities)))
  return [
    ...notes.map((note): ContentBlock => ({ type: 'text', text: note })),
    ...files.flat(),
    { type: 'text', text },
  ]
}
