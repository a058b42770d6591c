import { pendingQuestionKey, questionKey } from '@shared/ai/questions.ts'
import type {
  PendingPermission,
  PermissionOption,
  QuestionAnswer,
  QuestionAnswers,
  QueuedPrompt,
} from '@shared/ai/session-records.ts'
import { hasPendingInput } from '@shared/ai/session-status.ts'
import type { AiSessionSettingsUpdate } from '@shared/ai/session-spec.ts'
import { writingThread } from '@shared/ai/turn-origins.ts'
import { plainFailure } from '@shared/errors.ts'
import { fromThread } from '../prompts/from-agent.ts'
import type { Thread } from '../thread.ts'
import { mayDoAll, mayDoMore } from '../thread-rights.ts'
import type { Threads } from '../threads.ts'
import { findModel, findOtherThread } from './thread-tools.ts'
import type { AgentTool } from './tool-server.ts'

const TEXT = { type: 'string' }
const THREAD = { threadId: { ...TEXT, description: 'As list_threads gives it.' } }
const REQUEST = { requestId: { ...TEXT, description: 'As get_thread gives it; the first when left out.' } }
const OPTION = { optionId: { ...TEXT, description: 'As get_thread gives it.' } }

const isReject = ({ kind }: PermissionOption) => kind.startsWith('reject')
const textOf = (value: unknown) => (typeof value === 'string' && value.trim() ? value.trim() : undefined)

function toAnswer(value: unknown): QuestionAnswer {
  if (Array.isArray(value)) return value.map(String)
  return typeof value === 'number' || typeof value === 'boolean' ? value : String(value)
}

/** Creates the tools for managing other threads of the project. An agent can't give them more rights than it has itself. */
export function createThreadActionTools(threads: Threads): AgentTool[] {
  const find = (callerId: string, id: unknown) => findOtherThread(threads, callerId, id)
  const originOf = (callerId: string) => fromThread(threads.get(callerId).record)

  /**
   * Refuses what only an agent with full access may do. Otherwise, an agent that has to ask the person could let another one do
   * the work, and approve it itself.
   */
  function requireFullAccess(callerId: string, what: string): void {
    if (!mayDoAll(threads.get(callerId).rights))
      throw new Error(`Only the person can ${what}, because you have to ask them yourself.`)
  }
  /**
   * Checks the rights of an agent that writes to another thread. A message can make that thread's agent do anything that it may
   * do.
   */
  function requireRights(callerId: string, { record }: Thread, what: string): void {
    if (mayDoMore(record, threads.get(callerId).rights)) requireFullAccess(callerId, what)
  }
  function findRequest(thread: Thread, requestId: unknown, isPlan: boolean): PendingPermission {
    const waiting = thread.record.view.pendingPermissions.filter(
      ({ planApproval }) => planApproval === isPlan,
    )
    const request = requestId ? waiting.find(known => known.requestId === requestId) : waiting[0]
    if (!request) throw new Error(`This thread has no such ${isPlan ? 'plan' : 'request'} waiting.`)
    return request
  }
  function decide(
    callerId: string,
    thread: Thread,
    request: PendingPermission,
    option: PermissionOption,
    feedback?: string,
  ): void {
    const action = isReject(option) ? 'decline' : 'accept'
    const from = originOf(callerId)
    thread.requests.respond(request.requestId, { action, optionId: option.id, answers: {} }, feedback, from)
    thread.record.answer()
  }

  return [
    {
      name: 'respond_thread_permission',
      description: 'Answers what the agent of another thread asks to be allowed.',
      properties: { ...THREAD, ...REQUEST, ...OPTION },
      required: ['threadId', 'optionId'],
      run(callerId, { optionId, requestId, threadId }) {
        const thread = find(callerId, threadId)
        const request = findRequest(thread, requestId, false)
        const option = request.options.find(({ id }) => id === optionId)
        if (!option) throw new Error('The request has no such option.')
        if (!isReject(option)) requireFullAccess(callerId, 'allow this')
        decide(callerId, thread, request, option)
        return { answered: true }
      },
    },
    {
      name: 'respond_thread_plan',
      description: 'Approves or rejects the plan of another thread.',
      properties: {
        ...THREAD,
        ...REQUEST,
        ...OPTION,
        decision: { enum: ['approve', 'reject'] },
        feedback: TEXT,
      },
      required: ['threadId', 'decision'],
      run(callerId, { decision, feedback, optionId, requestId, threadId }) {
        const thread = find(callerId, threadId)
        const request = findRequest(thread, requestId, true)
        const fits = request.options.filter(option => isReject(option) === (decision === 'reject'))
        const usual = fits.find(({ kind }) => kind.endsWith('_once')) ?? fits[0]
        const option = optionId ? fits.find(({ id }) => id === optionId) : usual
        if (!option) throw new Error('The plan has no such option.')
        if (!isReject(option)) requireFullAccess(callerId, 'approve this plan')
        else if (textOf(feedback)) requireRights(callerId, thread, 'say what is to be different')
        decide(callerId, thread, request, option, textOf(feedback))
        return { answered: true }
      },
    },
    {
      name: 'answer_thread_question',
      description:
        'Answers what the agent of another thread asks. With several questions, give an object of answers by question id.',
      properties: { ...THREAD, ...REQUEST, answer: {} },
      required: ['threadId', 'answer'],
      run(callerId, { answer, requestId, threadId }) {
        const thread = find(callerId, threadId)
        const waiting = thread.record.view.pendingQuestions
        const question = requestId
          ? waiting.find(known => pendingQuestionKey(known) === requestId)
          : waiting[0]
        const [first] = question?.questions ?? []
        if (!question || !first) throw new Error('This thread has no such question waiting.')
        requireRights(callerId, thread, 'answer this')
        const isMap = typeof answer === 'object' && answer !== null && !Array.isArray(answer)
        const given = isMap ? Object.entries(answer) : [[questionKey(first), answer] as const]
        const answers: QuestionAnswers = Object.fromEntries(
          given.map(([key, value]) => [key, toAnswer(value)]),
        )
        const accepted = { action: 'accept', answers } as const
        thread.requests.respond(pendingQuestionKey(question), accepted, undefined, originOf(callerId))
        thread.record.answer()
        return { answered: true }
      },
    },
    {
      name: 'edit_thread_queue',
      description: 'Changes which prompts wait in another thread.',
      properties: { ...THREAD, action: { enum: ['remove', 'edit', 'clear'] }, itemId: TEXT, text: TEXT },
      required: ['threadId', 'action'],
      run(callerId, { action, itemId, text, threadId }) {
        const thread = find(callerId, threadId)
        const { queuedPrompts } = thread.record.view
        const chosen = queuedPrompts.filter(({ id }) => action === 'clear' || id === itemId)
        const isOwn = ({ author }: QueuedPrompt) => writingThread(author) === callerId
        if (!chosen.every(isOwn)) requireFullAccess(callerId, 'change what others have written there')
        if (action === 'clear') for (const { id } of chosen) thread.queue.change({ kind: 'remove', id })
        else if (action === 'remove') thread.queue.change({ kind: 'remove', id: String(itemId) })
        else if (action === 'edit' && textOf(text))
          thread.queue.change({ kind: 'edit', id: String(itemId), text: textOf(text)! }, originOf(callerId))
        else throw new Error('Say what to do with the queue: remove, edit with a text, or clear.')
        thread.record.answer()
        return {
          queue: thread.record.view.queuedPrompts.map(({ id, text: waiting }) => ({ id, text: waiting })),
        }
      },
    },
    {
      name: 'update_thread_settings',
      description: 'Changes how the agent of another thread works.',
      properties: {
        ...THREAD,
        mode: { enum: ['agent', 'plan'] },
        model: TEXT,
        effort: TEXT,
        speed: { type: ['string', 'null'] },
        permissionMode: TEXT,
        extendedContext: { type: 'boolean' },
      },
      required: ['threadId'],
      async run(callerId, { extendedContext, mode, speed, threadId, ...others }) {
        const thread = find(callerId, threadId)
        const model = textOf(others.model)
        const permissionMode = textOf(others.permissionMode)
        if (permissionMode) requireFullAccess(callerId, 'change what this thread may do')
        const update: AiSessionSettingsUpdate = {
          ...((mode === 'agent' || mode === 'plan') && { mode }),
          ...(model && { model: findModel(thread.record.view, model) }),
          ...(textOf(others.effort) && { effort: textOf(others.effort) }),
          ...((speed === null || textOf(speed)) && { speed: textOf(speed) ?? null }),
          ...(permissionMode && { permissionMode }),
          ...(typeof extendedContext === 'boolean' && { extendedContext }),
        }
        if (mode === 'agent') requireRights(callerId, thread, 'change what this thread may do')
        await thread.changeSettings(update)
        const { view } = thread.record
        thread.record.answer()
        return { threadId, mode: view.mode, model: view.model, effort: view.effort, speed: view.speed }
      },
    },
    {
      name: 'update_thread',
      description: 'Renames, archives or pins another thread.',
      properties: { ...THREAD, title: TEXT, archived: { type: 'boolean' }, pinned: { type: 'boolean' } },
      required: ['threadId'],
      run(callerId, { archived, pinned, threadId, title }) {
        const thread = find(callerId, threadId)
        const { record } = thread
        if (textOf(title)) record.details.generatedTitle = textOf(title)!
        if (typeof pinned === 'boolean') record.details.pinned = pinned
        if (typeof archived === 'boolean') thread.setArchived(archived)
        record.answer()
        record.tellSummary()
        return { threadId }
      },
    },
    {
      name: 'compact_thread',
      description:
        'Has the agent of another thread shorten what it remembers, to make room for more. Takes a while.',
      properties: THREAD,
      required: ['threadId'],
      async run(callerId, { threadId }) {
        const thread = find(callerId, threadId)
        const { availableCommands } = thread.record.view
        const command = availableCommands.find(({ name }) => /^(compact|compress)$/.test(name))
        if (!command) throw new Error('The agent of this thread offers no command for that.')
        requireRights(callerId, thread, 'have this thread compacted')
        if (thread.isWorking || hasPendingInput(thread.record.view))
          throw new Error('This thread is at work, or waits for the person. Try again when it is done.')
        const request = { prompt: `/${command.name}`, recordHistory: false }
        const { queuedPromptId: id, queuedPrompts } = thread.send(request, originOf(callerId))
        const held = queuedPrompts.find(prompt => prompt.id === id)
        if (held) {
          thread.queue.change({ kind: 'remove', id: held.id })
          throw new Error(held.dispatchError)
        }
        const outcome = await thread.work.whenOver()
        if (outcome !== 'done')
          throw new Error(plainFailure(thread.record.view.error ?? 'The person has stopped it.'))
        return { threadId, contextUsedTokens: thread.record.view.contextUsedTokens }
      },
    },
    {
      name: 'stop_thread_background_task',
      description: 'Ends a command that another thread left running.',
      properties: { ...THREAD, taskId: TEXT },
      required: ['threadId', 'taskId'],
      async run(callerId, { taskId, threadId }) {
        await find(callerId, threadId).background.stop(String(taskId))
        return { stopped: true }
      },
    },
  ]
}
