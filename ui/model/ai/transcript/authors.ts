/*
 * Works out who wrote a message and how that author is presented. resolveAuthor turns the recorded
 * author and the context of the transcript into a descriptor with a name and an avatar.
 * messageAuthorKey makes the same decision with empty lookups and reduces it to a string, so keys
 * follow the same rules as the descriptors. For prompts, inputMessageDescriptor combines a
 * finished descriptor with the source of the turn and its queue kind. All of this is computed from
 * the arguments, without shared state.
 */
import type { AgentSummary, TurnAuthor, TurnSource } from '@shared/ai/turn-origins.ts'
import { findAgent, type ListedAgent } from '../../agents/agents.ts'
import type { UiMessage } from '../ui-message.ts'

export interface ThreadOrigin {
  threadId: string
  title?: string
  projectId: string | null
  projectRootPath?: string | null
}
export interface AuthorAvatar {
  /** Id of the AI agent; empty for custom agents and the built-in assistant. */
  provider: string
  agent?: AgentSummary
  purpose?: 'orvo'
}
/**
 * Which optional fields are set depends on the kind: runId comes with a custom agent that is the
 * recorded author, origin with a thread, and onBehalfOfUser with 'orvo'.
 */
export interface AuthorDescriptor {
  kind: 'customAgent' | 'orvo' | 'user' | 'monitor' | 'thread' | 'agent'
  name: string
  avatar: AuthorAvatar | null
  runId?: string
  onBehalfOfUser?: boolean
  origin?: ThreadOrigin
  /** Names of agent and model with their ids. */
  resolvedIdentity?: string
}
export interface AuthorContext {
  provider: string
  purpose?: string
  agent: AgentSummary | null
  role: UiMessage['role']
  registry: readonly ListedAgent[]
  getProjectForCwd: (path: string) => { id: string } | null | undefined
}

/**
 * The order of the checks matters. A recorded agent wins over everything, then the purpose 'orvo'
 * claims any answer, and the general context is used only where no author is recorded.
 */
export function resolveAuthor(
  author: TurnAuthor | undefined,
  context: AuthorContext,
  available: readonly ListedAgent[],
): AuthorDescriptor {
  const { agent: customAgent, getProjectForCwd, provider, purpose, registry, role } = context
  const isAnswer = role === 'assistant'
  if (author?.kind === 'agent') {
    const { agentId: id, avatar, handle, name, runId } = author
    return { kind: 'customAgent', name, avatar: { provider: '', agent: { id, name, handle, avatar } }, runId }
  }
  if (author?.kind === 'orvo' || (isAnswer && purpose === 'orvo')) {
    // Only a recorded author can say this; it stays undefined when the kind follows from the
    // purpose of the transcript.
    const onBehalfOfUser = author?.kind === 'orvo' ? author.onBehalfOfUser : undefined
    return { kind: 'orvo', name: 'Orvo', avatar: { provider: '', purpose: 'orvo' }, onBehalfOfUser }
  }
  // A message without an author is the user's unless it is an answer.
  if (author?.kind === 'user' || (!author && !isAnswer)) return { kind: 'user', name: 'You', avatar: null }
  if (author?.kind === 'monitor') return { kind: 'monitor', name: `Monitor · ${author.label}`, avatar: null }

  // What remains is a message from another thread, which names its own agent, or an answer without
  // an author, which takes the provider from the context. If the agent isn't found, its id serves
  // as the name.
  const agentId = author?.agentId ?? provider
  const name = findAgent(agentId, available, registry)?.name ?? agentId
  if (author) {
    const { projectRootPath, threadId, title } = author
    // Null stands both for a missing path and for a path that belongs to no known project.
    const projectId = projectRootPath ? (getProjectForCwd(projectRootPath)?.id ?? null) : null
    const origin = { threadId, title, projectId, projectRootPath }
    return { kind: 'thread', name, avatar: { provider: agentId }, origin }
  }
  // Reached only by answers without a recorded author. The avatar keeps the provider here, unlike
  // that of a custom agent recorded as the author.
  if (customAgent)
    return { kind: 'customAgent', name: customAgent.name, avatar: { provider: agentId, agent: customAgent } }
  return { kind: 'agent', name, avatar: { provider: agentId } }
}

/** Messages with the same key have the same author. */
function transcriptAuthorKey({ avatar, kind, origin, runId }: AuthorDescriptor): string {
  // The position in the array tells the ids apart, so the same id as thread and as provider gives
  // different keys. Names and projects are left out on purpose: they may depend on lookups.
  return JSON.stringify(
    [kind, origin?.threadId, avatar?.provider, avatar?.agent?.id, runId].map(id => id ?? null),
  )
}

export type TranscriptView = Pick<AuthorContext, 'provider' | 'purpose' | 'agent'>
/** Like `transcriptAuthorKey`, but without looking up agents and projects, which only add names. */
export function messageAuthorKey(
  { metadata, role }: Pick<UiMessage, 'role' | 'metadata'>,
  view: TranscriptView,
): string {
  // The provider that completed the message wins over that of the view, so answers from different
  // providers get different keys within one transcript.
  const provider = metadata.completionStats?.provider ?? view.provider
  // The empty registry and the null project change only the name and the project id, and neither
  // is part of the key.
  const context = { ...view, provider, role, registry: [], getProjectForCwd: () => null }
  return transcriptAuthorKey(resolveAuthor(metadata.author, context, []))
}

export interface InputMessageDescriptor {
  icon?: string
  label: string
  detail?: string
  tone: 'system' | 'thread' | 'orvo'
  badge?: string
  thread?: ThreadOrigin
}

export function queueBadgeLabel(kind: 'steer' | 'queue' | undefined): string | undefined {
  // Without a kind, the undefined value itself is passed on, so no badge is shown.
  return kind && { steer: 'Steered', queue: 'Was queued' }[kind]
}

const SOURCE_ICONS: Readonly<Record<TurnSource['kind'], string>> = {
  taskStep: 'i-lucide-list-checks',
  automation: 'i-lucide-workflow',
  agentBrief: 'i-lucide-bot',
  kickoff: 'i-lucide-sparkles',
  reactionFeedback: 'i-lucide-smile',
  planFollowUp: 'i-lucide-play',
}
function systemOriginLabel(source: TurnSource): { label: string; detail?: string } {
  switch (source.kind) {
    case 'taskStep': {
      const { step } = source
      // The first letter is capitalised, so a step 'build' would read 'Build step'. A missing or
      // empty step leaves just 'Step'.
      return {
        label: source.taskRef,
        detail: step ? `${step[0]!.toUpperCase()}${step.slice(1)} step` : 'Step',
      }
    }
    case 'automation':
      // An automation without a name has the same word as label and detail.
      return { label: source.name || 'Automation', detail: 'Automation' }
    case 'agentBrief':
      return { label: 'Brief', detail: `from ${source.callerTitle}` }
    case 'kickoff':
      return { label: source.feature === 'commitSplit' ? 'Commit split' : 'Pull request grouping' }
    case 'reactionFeedback':
      return { label: 'Reaction' }
    case 'planFollowUp':
      return { label: 'Plan approved' }
  }
}

/** Describes who or what sent a prompt; null if the person typed it. */
export function inputMessageDescriptor(
  author: AuthorDescriptor,
  source: TurnSource | undefined,
  queueKind: 'steer' | 'queue' | undefined,
): InputMessageDescriptor | null {
  const badge = queueBadgeLabel(queueKind)
  const { kind, name: label, onBehalfOfUser, origin } = author
  // A source means that the prompt was made for the user rather than typed, so it is labelled by
  // that source. A typed prompt gives null even if it was queued, and its badge is then not part
  // of the result.
  if (kind === 'user')
    return source
      ? { icon: SOURCE_ICONS[source.kind], ...systemOriginLabel(source), tone: 'system', badge }
      : null
  if (kind === 'monitor') return { icon: 'i-lucide-radar', label, tone: 'system', badge }
  if (kind === 'thread') {
    // Only a brief from another agent is marked as such; other messages from threads show just the
    // name and their origin.
    const detail = source?.kind === 'agentBrief' ? 'brief' : undefined
    return { label, detail, tone: 'thread', badge, thread: origin }
  }
  // Left are custom agents, plain agents and 'orvo'. They get no icon here, and of them
  // resolveAuthor sets onBehalfOfUser only for 'orvo'.
  const detail = onBehalfOfUser ? 'for you' : undefined
  return { label, detail, tone: kind === 'orvo' ? 'orvo' : 'system', badge }
}
