import { randomUUID } from 'node:crypto'
import { pendingQuestionKey } from '@shared/ai/questions.ts'
import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import { isFullAccessModeValue } from '@shared/ai-modes.ts'
import type { Backend } from '../../service.ts'
import { turnText } from '../build-prompt.ts'
import { fromThread } from '../from-agent.ts'
import { summarizeThread } from '../summarize-thread.ts'
import type { Thread } from '../thread.ts'
import type { Threads } from '../threads.ts'
import type { AgentTool } from './tool-server.ts'

const MAX_THREADS = 50
const MAX_TURNS = 10
const MAX_TEXT = 4000
const MAX_QUEUED_TEXT = 200

const TEXT = { type: 'string' }
const THREAD = { threadId: { type: 'string', description: 'As list_threads gives it.' } }

const rootOf = ({ projectRootPath, cwd }: { projectRootPath: string | null; cwd: string }) =>
  projectRootPath ?? cwd
const toSnapshot = ({ threadId, ...summary }: AiThreadSummary) => ({
  id: threadId,
  title: summary.title,
  status: summary.pending.some(({ kind }) => kind !== 'agentCall') ? 'needsYou' : summary.status,
  provider: summary.provider,
  mode: summary.mode,
  model: summary.model,
  updatedAt: summary.updatedAt,
  archived: summary.archived,
  lastActivity: summary.headline,
  fileChanges: summary.fileChanges,
})

/** Finds another thread by its id. It has to belong to the same project as the caller's. */
export function findOtherThread(threads: Threads, callerId: string, id: unknown): Thread {
  const thread = typeof id === 'string' && id !== callerId ? threads.find(id) : null
  const own = threads.get(callerId).record.view
  if (!thread || rootOf(thread.record.view) !== rootOf(own))
    throw new Error('This project has no other thread of that id.')
  return thread
}

/** Creates the tools with which an agent reads other threads of its project, and sends them messages. */
export function createThreadTools(threads: Threads, emit: Backend['emit']): AgentTool[] {
  const find = (callerId: string, id: unknown) => findOtherThread(threads, callerId, id)
  function deliver(callerId: string, thread: Thread, text: string) {
    const { delivery, queuedPromptId, queuedPrompts } = thread.send(
      { prompt: text, recordHistory: false },
      fromThread(threads.get(callerId).record),
    )
    const reason = queuedPrompts.find(({ id }) => id === queuedPromptId)?.dispatchError
    // Tells the agent that its message waits until the person sends it, so that it doesn't expect an answer.
    if (reason) return { delivered: 'held', reason }
    return { delivered: delivery ?? 'newTurn' }
  }

  return [
    {
      name: 'list_threads',
      description: 'Lists the other agent threads of this project, the newest first.',
      properties: {},
      run(callerId) {
        const root = rootOf(threads.get(callerId).record.view)
        const others = threads
          .listSummaries()
          .filter(summary => summary.threadId !== callerId && rootOf(summary) === root)
          .toSorted((one, other) => other.updatedAt.localeCompare(one.updatedAt))
        return { threads: others.slice(0, MAX_THREADS).map(toSnapshot) }
      },
    },
    {
      name: 'get_thread',
      description: 'Reads how another thread stands, what was said last, and what it waits for.',
      properties: THREAD,
      required: ['threadId'],
      run(callerId, { threadId }) {
        const { view, details } = find(callerId, threadId).record
        const summary = toSnapshot(summarizeThread(view, details))
        const turns = view.turns.filter(({ role }) => role !== 'system').slice(-MAX_TURNS)
        return {
          ...summary,
          threadId: view.threadId,
          turns: turns.map(turn => ({ role: turn.role, text: turnText(turn).slice(-MAX_TEXT) })),
          pendingPermissions: view.pendingPermissions.map(request => ({
            requestId: request.requestId,
            toolTitle: request.toolTitle,
            planApproval: request.planApproval,
            options: request.options,
          })),
          pendingQuestions: view.pendingQuestions.map(({ message, questions, ...request }) => ({
            requestId: pendingQuestionKey(request),
            message,
            questions,
          })),
          nextStep: view.nextStep,
          queue: view.queuedPrompts.map(({ id, text }) => ({ id, text: text.slice(0, MAX_QUEUED_TEXT) })),
        }
      },
    },
    {
      name: 'message_thread',
      description: 'Sends a message to the agent of another thread; it answers there.',
      properties: { ...THREAD, text: TEXT },
      required: ['threadId', 'text'],
      run: (callerId, { threadId, text }) => deliver(callerId, find(callerId, threadId), String(text)),
    },
    {
      name: 'create_thread',
      description:
        'Begins a new thread in this project, with the same agent, and gives it its first message.',
      properties: { title: TEXT, message: TEXT },
      required: ['message'],
      async run(callerId, { title, message }) {
        const { details, view } = threads.get(callerId).record
        const { agent, provider, projectRootPath, cwd, model, effort, mode, permissionMode } = view
        const label = typeof title === 'string' && title.trim() ? title.trim() : 'New thread'
        const spec = {
          agentId: provider,
          cwd,
          projectRootPath,
          model,
          effort,
          mode,
          permissionMode: isFullAccessModeValue(permissionMode) ? null : permissionMode,
          ...(agent && { systemPrompt: details.systemPrompt }),
          label,
          threadId: randomUUID(),
        }
        const thread = await threads.ensure(spec)
        thread.record.change(now => (now.agent = agent))
        if (label !== 'New thread') thread.record.details.generatedTitle = label
        deliver(callerId, thread, String(message))
        return { threadId: spec.threadId, settings: { mode, model, effort } }
      },
    },
    {
      name: 'open_thread',
      description: 'Shows another thread to the person, when they want to see it.',
      properties: { ...THREAD, placement: { type: 'string', enum: ['beside', 'newTab'] } },
      required: ['threadId'],
      run(callerId, { threadId: id, placement }) {
        const { threadId } = find(callerId, id).record.view
        const isInTab = placement === 'newTab'
        emit('ai-thread:open-requested', { threadId, placement: isInTab ? 'newTab' : 'beside' })
        return { threadId }
      },
    },
    {
      name: 'stop_thread',
      description: 'Stops what the agent of another thread is doing.',
      properties: {
        ...THREAD,
        pauseGoal: { type: 'boolean', description: 'False to let it go on with its goal by itself.' },
      },
      required: ['threadId'],
      run(callerId, { threadId, pauseGoal }) {
        const thread = find(callerId, threadId)
        const stopped = thread.isWorking
        const hadGoal = thread.record.view.goal?.status === 'active'
        thread.stop(pauseGoal !== false)
        return { stopped, goalPaused: hadGoal && pauseGoal !== false }
      },
    },
  ]
}
