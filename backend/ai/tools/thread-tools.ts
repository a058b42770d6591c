import { randomUUID } from 'node:crypto'
import { listSelectOptions } from '@shared/ai/agent-options.ts'
import type { AiAttachment } from '@shared/ai/prompt-records.ts'
import { pendingQuestionKey } from '@shared/ai/questions.ts'
import type { AiSessionView } from '@shared/ai/session-records.ts'
import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { trimmedText } from '@shared/value-coercers.ts'
import type { AgentDefinitions } from '../../agents/definitions/agent-definitions.ts'
import type { Backend } from '../../service.ts'
import { turnText } from '../read-view.ts'
import { specOfDefinition } from '../definitions/definition-spec.ts'
import { fromThread } from '../prompts/from-agent.ts'
import { summarizeThread } from '../summarize-thread.ts'
import type { Thread } from '../thread.ts'
import { modeForOther } from '../thread-rights.ts'
import type { Threads } from '../threads.ts'
import { type AgentTool, readText } from './tool-server.ts'

const MAX_THREADS = 50
const MAX_TURNS = 10
const MAX_TEXT = 4000
const MAX_QUEUED_TEXT = 200
/** How much of a conversation an agent reads at once. */
const MAX_READ = 40_000

const TEXT = { type: 'string' }
const THREAD = { threadId: { type: 'string', description: 'As list_threads gives it.' } }
const PICTURES = {
  pictures: {
    type: 'boolean',
    description:
      'True to pass on the pictures that came with the latest message in this thread that has any.',
  },
}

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

/** Returns the value of the model that an agent has named. Throws if the thread's agent has no such model. */
export function findModel({ configOptions }: Pick<AiSessionView, 'configOptions'>, wanted: string): string {
  const models = listSelectOptions(configOptions.find(({ category }) => category === 'model'))
  const model = models.find(({ name, value }) => [name, value].includes(wanted))
  if (model) return model.value
  const names = models.map(({ value }) => value).join(', ')
  throw new Error(`This agent has no model "${wanted}". It has: ${names || 'none to choose from'}.`)
}

/** Creates the tools with which an agent reads other threads of its project, and sends them messages. */
export function createThreadTools(
  threads: Threads,
  emit: Backend['emit'],
  definitions: AgentDefinitions,
  listProjects: () => readonly Project[],
): AgentTool[] {
  const find = (callerId: string, id: unknown) => findOtherThread(threads, callerId, id)
  function deliver(callerId: string, thread: Thread, text: string, attachments: readonly AiAttachment[]) {
    const { delivery, queuedPromptId, queuedPrompts } = thread.send(
      { prompt: text, recordHistory: false, attachments: [...attachments] },
      fromThread(threads.get(callerId).record),
    )
    const passed = attachments.length && {
      attachments: attachments.map(({ name, path }) => ({ name, path })),
    }
    const reason = queuedPrompts.find(({ id }) => id === queuedPromptId)?.dispatchError
    // Tells the agent that its message waits until the person sends it, so that it doesn't expect an answer.
    if (reason) return { delivered: 'held', reason, ...passed }
    return { delivered: delivery ?? 'newTurn', ...passed }
  }
  function findPictures(callerId: string, areWanted: unknown): AiAttachment[] {
    if (areWanted !== true) return []
    const messages = threads.get(callerId).record.view.turns.filter(({ role }) => role === 'user')
    const pictures = messages.map(({ items }) =>
      items.flatMap(item =>
        item.kind === 'attachment' && item.attachment.kind === 'image' ? item.attachment : [],
      ),
    )
    const latest = pictures.findLast(({ length }) => length)
    if (!latest) throw new Error('No message in this thread has a picture.')
    return latest
  }
  function findProject(wanted: string): Project {
    const projects = listProjects()
    const project = projects.find(({ id, name, path }) => [id, name, path].includes(wanted))
    if (project) return project
    const names = projects.map(({ name }) => name).join(', ')
    throw new Error(`There is no project "${wanted}". There are: ${names || 'none'}.`)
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
      name: 'load_thread',
      description:
        'Reads what was said in another thread, such as to go on with its work. The latest comes first.',
      readOnly: true,
      properties: {
        ...THREAD,
        before: { type: 'string', description: 'To read on: what the last call gave as "earlier".' },
      },
      required: ['threadId'],
      run(callerId, { before, threadId }) {
        const { view, details } = find(callerId, threadId).record
        let from = before === undefined ? view.turns.length : view.turns.findIndex(({ id }) => id === before)
        if (from < 0) throw new Error('This thread has no such turn any more.')
        const turns: { role: string; text: string }[] = []
        for (let length = 0; from > 0; from--) {
          const turn = view.turns[from - 1]!
          const text = turnText(turn)
          length += text.length
          if (length > MAX_READ && turns.length) break
          if (text) turns.unshift({ role: turn.role, text: text.slice(-MAX_READ) })
        }
        const earlier = from > 0 ? view.turns[from]!.id : undefined
        return { ...toSnapshot(summarizeThread(view, details)), threadId, turns, earlier }
      },
    },
    {
      name: 'message_thread',
      description: 'Sends a message to the agent of another thread; it answers there.',
      properties: { ...THREAD, text: TEXT, ...PICTURES },
      required: ['threadId', 'text'],
      run: (callerId, { pictures, threadId, ...args }) =>
        deliver(callerId, find(callerId, threadId), readText(args, 'text'), findPictures(callerId, pictures)),
    },
    {
      name: 'create_thread',
      description: 'Begins a new thread with the same agent, and gives it its first message.',
      properties: {
        title: TEXT,
        message: TEXT,
        projectId: {
          type: 'string',
          description: "Id, name or path of another project. You can't read the thread there.",
        },
        mode: { enum: ['agent', 'plan'], description: 'Plan: it only looks around and makes a plan.' },
        model: { type: 'string', description: 'Another model of the same agent.' },
        ...PICTURES,
      },
      required: ['message'],
      async run(callerId, args) {
        const message = readText(args, 'message')
        const { agent: program, record, rights } = threads.get(callerId)
        const { agent, effort, provider, ...view } = record.view
        const pictures = findPictures(callerId, args.pictures)
        const project = trimmedText(args.projectId) ? findProject(trimmedText(args.projectId)) : null
        const isElsewhere = project !== null && project.path !== rootOf(view)
        const label = trimmedText(args.title) || 'New thread'
        const mode = args.mode === 'agent' || args.mode === 'plan' ? args.mode : rights.mode
        const model = trimmedText(args.model) ? findModel(record.view, trimmedText(args.model)) : view.model
        const place = isElsewhere ? { cwd: project.path, projectRootPath: project.path } : view
        const known = agent && isElsewhere && definitions.list().agents.find(({ id }) => id === agent.id)
        // The instructions of a custom agent may name the project.
        const own = known
          ? specOfDefinition(definitions, known, { agentId: provider, model }, { root: place.cwd })
          : null
        const permissionMode = modeForOther(rights, isElsewhere)
        program.session?.options.requireAsking(permissionMode)
        const spec = {
          agentId: provider,
          cwd: place.cwd,
          projectRootPath: place.projectRootPath,
          model,
          effort,
          mode,
          permissionMode,
          ...(agent && { systemPrompt: own?.systemPrompt ?? record.details.systemPrompt }),
          label,
          threadId: randomUUID(),
        }
        const thread = await threads.ensure(spec)
        thread.record.change(now => (now.agent = agent))
        if (label !== 'New thread') thread.record.details.generatedTitle = label
        const sent = deliver(callerId, thread, message, pictures)
        return { threadId: spec.threadId, settings: { mode, model, effort }, ...sent }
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
        thread.stop(pauseGoal !== false, false)
        return { stopped, goalPaused: hadGoal && pauseGoal !== false }
      },
    },
  ]
}
