import { aiNodes as known } from '@shared/automations/nodes/ai.ts'
import { randomUUID } from 'node:crypto'
import { resolve } from 'node:path'
import { findJson } from '../find-json.ts'
import { findWorktreeAt } from '../find-worktree.ts'
import { fromJSONSchema, prettifyError } from 'zod'
import { formatValue } from '../expressions.ts'
import { TASK_THREAD, type WorkEnd } from '../../ai/work-threads.ts'
import {
  fieldText,
  filledProse,
  filledText,
  filledValue,
  findThread,
  folderOf,
  keep,
  type NodeContext,
  type NodeResult,
  numberField,
  projectOf,
  StepStopped,
  type StepsOf,
} from '../run-context.ts'

type Steps = StepsOf<typeof known>

/** Lets the following steps work where the thread's agent has worked, if that is a worktree of the project. */
async function moveToThread(context: NodeContext, threadId: string): Promise<void> {
  const project = projectOf(context)
  const folder = context.work.folderOf(threadId)
  const worktree = folder && (await findWorktreeAt(context.invoke, project, folder))
  if (worktree) context.moveTo(worktree)
}

/**
 * Waits until an agent has finished, also for answers that it needs from the person. The agent is stopped when the run ends or the
 * node's time limit is reached, because nobody would use its result.
 */
async function waitFor(
  context: NodeContext<'responseVariable' | 'timeoutMs' | 'waitThroughInput'>,
  threadId: string,
  whenIdle: () => Promise<WorkEnd>,
): Promise<NodeResult> {
  const { node, signal, work } = context
  const { responseVariable, waitThroughInput } = node.data
  const timeoutMs = numberField(context, 'timeoutMs')
  const session = { threadId }
  context.note({ output: { session } })
  context.unawaited.delete(threadId)
  let isAsking = false
  let isStopped = false
  let isLate = false
  const stop = () => {
    isStopped = true
    work.stop(threadId)
  }
  context.onKill(stop)
  let timer: NodeJS.Timeout | undefined
  const limit = () => {
    clearTimeout(timer)
    const late = () => {
      isLate = true
      stop()
    }
    if (timeoutMs && !(isAsking && waitThroughInput === true)) timer = setTimeout(late, timeoutMs)
  }
  limit()
  const stopListening = work.onWaiting((id, isWaiting) => {
    if (id !== threadId || isWaiting === isAsking) return
    isAsking = isWaiting
    context.noteAsking(isWaiting)
    if (waitThroughInput === true) limit()
  })
  try {
    const end = await work.whenAnswered(threadId, await whenIdle())
    signal.throwIfAborted()
    if (isLate) throw new Error(`The agent took longer than ${timeoutMs} ms.`)
    if (end.outcome === 'failed') throw new Error(end.error ?? 'The agent failed.')
    if (end.outcome === 'stopped' || isStopped) throw new StepStopped('The agent was stopped.')
    const response = end.plan ?? end.answer
    if (responseVariable && !response.trim()) throw new Error('The agent gave no answer.')
    context.set(responseVariable, response)
    await moveToThread(context, threadId)
    return { output: { session, status: 'done', response } }
  } finally {
    clearTimeout(timer)
    stopListening()
  }
}
/**
 * Finds the images that are sent along. They are given by their ids in the library, either as a list (as in a task) or as text.
 */
function findPictureIds(context: NodeContext<'attachments'>): string[] {
  const value = fieldText(context, 'attachments') ? filledValue(context, 'attachments') : []
  const ids = Array.isArray(value) ? value.map(String) : formatValue(value).split(/[\s,"[\]]+/)
  return ids.filter(Boolean)
}

const sourceOf = ({ automation: { id, name }, chain }: NodeContext) =>
  ({ kind: 'automation', name, automationId: id, chain }) as const

/** Returns a function that reads the node's text fields. An empty one is null. */
const textsOf =
  <F extends string>(context: NodeContext<F>) =>
  (field: F) =>
    filledText<F>(context, field).trim() || null

/** Returns the title for a thread. If the person hasn't given the step a name, it is the beginning of the prompt. */
function titleOf({ data }: { data: { label: string } }, prompt: string): string {
  const isNamed = data.label !== known.runAiPromptAction.label
  return (!isNamed && prompt.trim().split('\n')[0]!.slice(0, 80)) || data.label
}

const runPrompt: Steps['runAiPromptAction'] = async context => {
  const { automation, executionId, invoke, node, signal, work } = context
  const [project, folder] = [projectOf(context), await folderOf(context)]
  // The beginning of the id decides which tools the agent gets. Agents of a task's step need those for handing in results.
  const threadId = `${context.taskStep ? TASK_THREAD : 'automation-'}${randomUUID()}`
  const text = textsOf(context)
  const prompt = filledProse(context, 'prompt')
  const title = titleOf(node, prompt)
  let cwd = node.data.target === 'path' ? text('cwd') : folder
  if (!cwd) throw new Error('There is no directory for the agent.')
  cwd = resolve(folder, cwd)
  if (node.data.target === 'newWorktree') {
    const request = { cwd, threadId, nameHint: title, parentDir: null }
    const worktree = await invoke('create_git_worktree', request)
    if (signal.aborted)
      await invoke('delete_git_worktree', { projectCwd: project.path, worktreePath: worktree.path })
    signal.throwIfAborted()
    cwd = worktree.folder
    context.moveTo({ projectId: project.id, folder: cwd })
  }
  const workstream = text('workstream')
  const done = work.run(
    {
      threadId,
      title,
      ...(workstream && /^\d+$/.test(workstream) && { workstream: Number(workstream) }),
      cwd,
      projectRootPath: project.path,
      ...(node.data.target === 'newWorktree' && { target: node.data.target }),
      agent: {
        agentId: text('agentId'),
        model: text('model'),
        effort: text('effort'),
        speed: text('speed'),
        extendedContext: node.data.extendedContext === true,
      },
      readOnly: text('mode') === 'plan',
      permissionMode: text('permissionMode'),
      link: { kind: 'automation', automationId: automation.id, executionId },
      source: sourceOf(context),
      pictureIds: findPictureIds(context),
    },
    prompt,
  )
  const session = { threadId }
  context.note({ output: { session } })
  context.set(node.data.sessionVariable, session)
  if (node.data.waitForCompletion === true) return await waitFor(context, threadId, () => done)
  // The automation doesn't wait for the agent. If it fails, its thread shows that.
  done.catch(() => {})
  context.unawaited.add(threadId)
  await work.whenAsked(threadId)
  await moveToThread(context, threadId)
  return { output: { session } }
}
const continueThread: Steps['continueAiThreadAction'] = async context => {
  const { node, work } = context
  const threadId = findThread(context, 'sessionVariable')
  const done = work.say(threadId, filledProse(context, 'prompt'), sourceOf(context), findPictureIds(context))
  if (node.data.waitForCompletion !== false) return await waitFor(context, threadId, () => done)
  done.catch(() => {})
  context.unawaited.add(threadId)
  await work.whenAsked(threadId)
  await moveToThread(context, threadId)
  return { output: { session: { threadId } } }
}

/** Reads the schema for the answer. If answers can be checked here, also returns a function that does so. */
function readSchema(text: string) {
  let schema: unknown
  try {
    schema = JSON.parse(text)
  } catch (error) {
    throw new Error(`The schema is no valid JSON: ${(error as Error).message}`, { cause: error })
  }
  try {
    return { schema, rule: fromJSONSchema(schema as Parameters<typeof fromJSONSchema>[0]) }
  } catch {
    return { schema, rule: null }
  }
}
const structuredOutput: Steps['runAiStructuredOutputAction'] = async context => {
  const text = textsOf(context)
  const source = fieldText(context, 'schema').trim()
  const { rule, schema } = source ? readSchema(source) : { schema: { type: 'object' }, rule: null }
  const agentId = text('agentId')
  if (!agentId) throw new Error('No agent is chosen.')
  const answer = await context.work.ask({
    agentId,
    model: text('model'),
    effort: text('effort'),
    cwd: await folderOf(context),
    prompt: filledProse(context, 'prompt'),
    schema,
    signal: context.signal,
  })
  const value = findJson(answer)
  if (value === undefined) throw new Error(`The agent gave no JSON: ${answer.slice(0, 200)}`)
  const problem = rule?.safeParse(value).error
  if (problem) throw new Error(`The agent’s answer doesn’t match the schema:\n${prettifyError(problem)}`)
  return keep(context, value)
}

export const aiNodes: Steps = {
  runAiPromptAction: runPrompt,
  continueAiThreadAction: continueThread,
  waitForAiSessionAction(context) {
    const threadId = findThread(context, 'sessionVariable')
    return waitFor(context, threadId, () => context.work.end(threadId))
  },
  async stopAiSessionAction(context) {
    const threadId = findThread(context, 'sessionVariable')
    context.work.stop(threadId)
    // The next step may use the same folder, so the agent must have ended before that.
    if (context.work.folderOf(threadId) !== null) await context.work.end(threadId)
  },
  runAiStructuredOutputAction: structuredOutput,
}
