import type { ContentBlock } from '@agentclientprotocol/sdk'
import type { AttachmentPayload, PaneContext } from '@shared/ai/prompt-records.ts'
import type { AiTurn } from '@shared/ai/session-records.ts'
import type { AgentSession } from '../agents/agent-session.ts'
import { findPlanOption } from '../agents/config-options.ts'
import { attachmentBlocks } from './attachment-blocks.ts'

const MAX_HISTORY = 100_000
/** Longer messages are shortened in the middle, so that a pasted log doesn't displace all that was said before it. */
const MAX_MESSAGE = 20_000

export const turnText = (turn: AiTurn): string =>
  turn.items.flatMap(item => (item.kind === 'text' ? [item.segment.text] : [])).join('\n\n')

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
  attachments: readonly AttachmentPayload[]
  contexts: readonly PaneContext[]
  mode: 'agent' | 'plan'
  /** Texts for the agent that are sent before the prompt, each as a block of its own. */
  notes: readonly string[]
  /** Earlier turns that the agent's session doesn't know. */
  history: readonly AiTurn[]
}

/** Builds the blocks of a prompt. The person's own text comes last. */
export async function buildPrompt(session: AgentSession, parts: PromptParts): Promise<ContentBlock[]> {
  const notes = [...parts.notes]
  const history = describeHistory(parts.history)
  if (history) notes.push(`What was said in this conversation before:\n\n${history}`)
  // Only `detail` names a file with its folder, the side of a diff and the commit. The label is a short text for the person.
  for (const { detail, label, text } of parts.contexts) notes.push(`${detail || label}:\n\n${text}`)
  if (parts.mode === 'plan' && !findPlanOption(session.options.list))
    notes.push('Only plan: look around, but change nothing. Answer with the plan.')
  const { promptCapabilities } = session
  const files = await Promise.all(parts.attachments.map(file => attachmentBlocks(file, promptCapabilities)))
  return [
    ...notes.map((text): ContentBlock => ({ type: 'text', text })),
    ...files.flat(),
    { type: 'text', text: parts.text },
  ]
}
