/*
 * Starts a new thread for an agent that is mentioned in a prompt, and sends the prompt there. The
 * launcher looks for the mentioned agent and hands over to `launch`, which prepares the texts, has
 * the backend create the thread, opens it and sends. Problems before the thread exists are thrown
 * to the caller. If the sending is refused, the prompt goes back to the new thread as unsent and
 * the error is put in the state.
 */
import { defaultAgentIn } from '@shared/agent-ids.ts'
import type { AgentDefinition } from '@shared/agents/agent-definition.ts'
import type { AiAttachment, PromptDisplaySegment } from '@shared/ai/prompt-records.ts'
import { createAiSession } from '@shared/ai/create-session.ts'
import { createThreadId } from '@shared/ids.ts'
import { findMentionedThreadAgent } from '@/model/agents/mentionable-agents.ts'
import { formatMentionText } from '@/model/ai/prompt/mention-text.ts'
import { isSessionViewReply } from '@/model/ai/page-session.ts'
import { permissionModeFor } from '@/model/ai/models/permission-modes.ts'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import { buildAiSessionSpec } from '@/model/ai/models/session-spec.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { useAgentDefinitions } from '../agents/agent-definitions.ts'
import type { Velmora } from '../store-slices.ts'
import { withMentionedThreads } from './prompts/mentioned-threads.ts'
import type { PromptSendOptions } from './prompts/prompt-sender.ts'
import { returnUnsent } from './prompts/unsent-prompts.ts'

interface MentioningPrompt {
  text: string
  attachments: AiAttachment[]
  options: PromptSendOptions
  editorJson?: unknown
}

const names = (segment: PromptDisplaySegment, { id }: AgentDefinition): boolean =>
  segment.kind === 'mention' &&
  typeof segment.target === 'object' &&
  'agentId' in segment.target &&
  segment.target.agentId === id
/**
 * Segments that are neither text nor a mention are shown by their label.
 */
function textOf(segment: PromptDisplaySegment): string {
  if (segment.kind === 'text') return segment.text
  return segment.kind === 'mention' ? formatMentionText(segment.target) : segment.label
}

async function launch(
  store: Velmora,
  agent: AgentDefinition,
  { attachments, editorJson, options, text }: MentioningPrompt,
  cwd: string,
): Promise<void> {
  // Without the mentions of agents, the prompt may be empty, so there is no task.
  if (!text.trim()) throw new Error('Enter a message')
  const { state } = store
  const project = store.getProjectForCwd(cwd)
  // The agent's own runtime wins. Otherwise the default applies, which may depend on the project.
  const provider = agent.runtime || defaultAgentIn(state.settings, project?.id)
  if (!provider) throw new Error('Choose an AI agent in Settings')
  // The thread belongs to this agent, so its mention is dropped. Other mentions stay and are used
  // for the contexts below.
  const displaySegments = (options.displaySegments ?? []).filter(segment => !names(segment, agent))
  const contexts = await withMentionedThreads(options.contexts ?? [], displaySegments)

  const { agentConfigOptions, settings } = state
  // Outside a project the session runs locally in `cwd`, even if the agent is set to work in a
  // worktree.
  const session = createAiSession(provider, project?.path ?? cwd, 'New thread', createThreadId(), {
    projectRootPath: project?.path ?? null,
    target: project && agent.run.worksIn === 'worktree' ? 'newWorktree' : 'local',
    permissionMode: permissionModeFor(
      settings.aiDefaultPermissionModes,
      provider,
      agentConfigOptions[provider],
    ),
  })
  const spec = { ...buildAiSessionSpec(session, state.settings), agentDefinitionId: agent.id }
  const view = await invokeBackend('ensure_ai_session_view', { spec })
  if (!isSessionViewReply(view)) throw new Error('Conversation could not be started')
  // From here on the id in the backend's reply counts, not the one created for the local session.
  const { threadId } = view
  store.handleAiSessionViewChanged({ threadId, view })
  await store.openAiThreadFromHistory({ ...view, id: threadId })

  const key = aiThreadSessionKey(threadId)
  // The mention's removal can leave spaces at the ends: a mention followed by " fix the tests"
  // becomes "fix the tests".
  const displayText = displaySegments.map(textOf).join('').trim()
  // With no contexts, the spread gets 0 and adds no key.
  const sent = { displaySegments, displayText, historyText: text, ...(contexts.length && { contexts }) }
  if (await store.sendAiPrompt(key, text, attachments, sent)) return
  const document = editorJson ? { version: 1 as const, content: editorJson } : null
  // The thread is already open, so the text and attachments are kept there for another try.
  returnUnsent(store, key, { text: displayText, document, attachments })
  store.state.error = state.aiSessions[key]?.error ?? 'Message could not be sent'
}

/**
 * Returns a function that starts a thread for the agent that a prompt mentions. It returns null if the prompt mentions none of
 * those agents that work in their own thread.
 */
export function createMentionedAgentLauncher(
  store: Velmora,
  cwd: () => string,
): (prompt: MentioningPrompt, agentId?: string) => Promise<void> | null {
  const definitions = useAgentDefinitions()
  // Reads the definitions and the folder at each call, so later changes count. The null is
  // returned directly, not in a promise, so the caller can tell at once that nothing was launched.
  return (prompt, agentId) => {
    const segments = prompt.options.displaySegments ?? []
    const agent = findMentionedThreadAgent(definitions.agents, segments, agentId)
    return agent ? launch(store, agent, prompt, cwd()) : null
  }
}
