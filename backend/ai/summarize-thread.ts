/*
 * Condenses a thread's view and its stored details into the small record that lists show.
 * summarizeThread takes texts, tools and file changes from the last assistant turn, and has
 * helpers gather what waits for the person and how the sub-agents stand. Nothing here changes the
 * view. Texts and lists are cut to the limits below, while the counts cover all entries.
 */
import { pendingQuestionKey } from '@shared/ai/questions.ts'
import type { AiSessionView, AiToolCall, AiTurn, PendingPermission } from '@shared/ai/session-records.ts'
import {
  aiSessionNeedsInput,
  findPromptNeedingPerson,
  hasPendingPlanReview,
  isSessionBusy,
  unreadActivity,
} from '@shared/ai/session-status.ts'
import type {
  AiThreadActivity,
  AiThreadSummary,
  PendingSummary,
  SubagentCell,
} from '@shared/ai/thread-summary.ts'
import type { ThreadDetails } from './thread-store.ts'
import { isPrompt, threadTitle } from './read-view.ts'

const SNIPPET = 200
/**
 * Length of an answer's beginning in a summary. It is one character more than a preview shows. By that, the preview sees that the
 * text was cut.
 */
const HEADLINE = 601
const TOOLS = 8
/**
 * Also the limit up to which a request can count as shown whole.
 */
const DETAIL = 400
const BACKGROUND_TASKS = 3
const OUTPUT = 80
const GRID = 60

/** Put between the parts of an answer that are separated by tool calls, so that each is shown as a paragraph. */
const BETWEEN_TEXTS = '\n\n'

/**
 * Returns the beginning of an answer. Reads no more text than needed, because a long answer is summarised several times a second
 * while it is written.
 */
function firstText({ items }: AiTurn, length: number): string {
  let text = ''
  for (const item of items) {
    if (text.length >= length) break
    // Each segment is cut before it is joined, so a huge one costs little. The sum can still be
    // too long: 6 characters, a break of 2 and 200 more make 208, which the last slice cuts to
    // 200. The break is added only if text stands before it, so an answer never begins with one.
    if (item.kind === 'text') text += (text && BETWEEN_TEXTS) + item.segment.text.slice(0, length)
  }
  return text.slice(0, length)
}
/**
 * The counterpart of firstText: walks from the end and puts each earlier text in front. With a
 * length of 5, "ab" and "cd" are joined to 6 characters, and the last slice drops the "a".
 */
function lastText({ items }: AiTurn, length: number): string {
  let text = ''
  for (let at = items.length - 1; at >= 0 && text.length < length; at--) {
    const item = items[at]!
    if (item.kind === 'text') text = item.segment.text.slice(-length) + (text && BETWEEN_TEXTS) + text
  }
  return text.slice(-length)
}
/**
 * Collects from the end and stops at the limit, but adds each call at the front, so the result is
 * in the order of the calls.
 */
function lastTools({ items }: AiTurn): AiToolCall[] {
  const calls: AiToolCall[] = []
  for (let at = items.length - 1; at >= 0 && calls.length < TOOLS; at--) {
    const item = items[at]!
    if (item.kind === 'tool') calls.unshift(item.call)
  }
  return calls
}

/**
 * The order of the checks is the order of importance: a thread that waits for the person is shown
 * as such even while it is busy, and an error hides unread activity.
 */
function activityOf(view: AiSessionView): AiThreadActivity | null {
  if (aiSessionNeedsInput(view)) return hasPendingPlanReview(view) ? 'planReady' : 'needsAttention'
  if (isSessionBusy(view)) return 'streaming'
  if (view.status === 'error') return 'error'
  return unreadActivity(view)
}

/** Returns the command line that a tool call runs, and whether it does nothing else. */
function commandOf(rawInput: string): { line: string; isAll: boolean } | null {
  try {
    const input = JSON.parse(rawInput) as Record<string, unknown>
    // Copilot lists the command a second time.
    const { command, commands = [command], description: _, ...others } = input
    // Covers tools that run no command, and inputs whose command isn't plain text. The caller then
    // uses the raw input itself.
    if (typeof command !== 'string') return null
    // Any field besides the command, its description and the second listing makes the line
    // incomplete, such as a "cwd". A listing of "ls" alone turns into the string "ls" and matches,
    // but "ls" and "rm" turn into "ls,rm" and don't.
    return { line: command, isAll: !Object.keys(others).length && String(commands) === command }
  } catch {
    // Raw input needn't be JSON. A parsed null also ends here, because taking fields out of it
    // throws.
    return null
  }
}
/**
 * Describes what a request for permission would do. Lists show only this text, so they offer to allow the request only if `isWhole`
 * is true: the text then names all that would be done, which only the raw input does.
 */
function describeWish({ detail, toolContent, toolKind, toolTitle }: PendingPermission): {
  text: string
  isWhole: boolean
} {
  const { diffs = [], locations = [], rawInput } = detail ?? {}
  const command = rawInput ? commandOf(rawInput) : null
  // If the command line leaves something out, the raw input is the candidate, since it has the
  // other fields too. For {"command":"ls","cwd":"/"} the whole JSON text is shown.
  const all = command?.isAll ? command.line : rawInput
  // An edit is only shown whole as a diff. Within the raw input, nobody would find what changes.
  if (all && !diffs.length && all.length <= DETAIL && !all.trim().includes('\n'))
    return { text: all, isWhole: true }
  // A path can be in both the diffs and the locations, so the set keeps it once.
  const files = [...new Set([...diffs, ...locations].map(({ path }) => path))].join('\n')
  // Gemini CLI sends a command only as the title. Its content names the folder.
  const told = toolKind === 'execute' ? toolTitle : toolContent
  // Reached if the text can't be whole: the input is missing or too long, has several lines, or
  // comes with a diff. The command line goes first even here, then the files. The || operators
  // also pass over empty strings, such as the joined paths when there are none.
  return { text: command?.line || files || told || toolTitle, isWhole: false }
}
function summarizePermission(permission: PendingPermission): PendingSummary {
  const {
    requestId,
    toolTitle,
    toolDisplayTitle: title = toolTitle,
    toolKind,
    planApproval,
    options,
  } = permission
  // Stays undefined if the agent offers no option to allow once, and then the summary has neither
  // of the two option ids. For a plan, the same option is passed on as the plan's approval.
  const allow = options.find(({ kind }) => kind === 'allow_once')?.id
  // A whole text has at most DETAIL characters, so the cut below shortens only texts that are
  // marked as partial anyway.
  const { isWhole, text } = describeWish(permission)
  return {
    kind: 'permission',
    key: JSON.stringify(['permission', requestId]),
    requestId,
    title,
    preview: title,
    createdAtMs: permission.createdAtMs ?? 0,
    toolKind,
    planApproval,
    ...(allow && (planApproval ? { planApproveOptionId: allow } : { allowOnceOptionId: allow })),
    detailSummary: text.slice(0, DETAIL),
    detailPartial: !isWhole,
  }
}
function summarizePending(view: AiSessionView): PendingSummary[] {
  // Names the sub-agent behind a request. If it has no title or isn't in the view, only its id is
  // given; requests of the thread's own agent add nothing.
  function askedBy({ subagentSessionId }: { subagentSessionId?: string }): Partial<PendingSummary> {
    if (!subagentSessionId) return {}
    const title = view.subagents.find(({ sessionId }) => sessionId === subagentSessionId)?.title
    return { subagentSessionId, ...(title && { subagentTitle: title }) }
  }
  const questions = view.pendingQuestions.map((question): PendingSummary => {
    const requestId = pendingQuestionKey(question)
    const preview = question.questions[0]?.question ?? question.message ?? ''
    // The kind is part of the key, so a question and a permission with the same request id stay
    // apart in one list.
    const key = JSON.stringify(['question', requestId])
    return {
      kind: 'question',
      key,
      requestId,
      title: question.message ?? preview,
      preview,
      createdAtMs: question.createdAtMs ?? 0,
      ...askedBy(question),
    }
  })
  // A plan, an agent's call and a next step get 0 as their time, so their createdAtMs can't be
  // used to tell their age.
  const plan = view.pendingPlan
  const plans: PendingSummary[] = plan
    ? [
        {
          kind: 'plan',
          key: JSON.stringify(['plan', plan.toolId]),
          requestId: plan.toolId,
          title: 'Plan ready',
          preview: plan.planText.slice(0, SNIPPET),
          createdAtMs: 0,
        },
      ]
    : []
  const calls = view.pendingAgentCalls.map(({ requestId, callerLabel, callee, message }): PendingSummary => ({
    kind: 'agentCall',
    key: JSON.stringify(['agentCall', requestId]),
    requestId,
    title: `${callerLabel} wants to call ${callee.name}`,
    preview: message.slice(0, SNIPPET),
    createdAtMs: 0,
  }))
  const { nextStep } = view
  // A next step is listed only while it is blocked; otherwise there is nothing for the person to
  // answer.
  const steps: PendingSummary[] = nextStep?.blocked
    ? [
        {
          kind: 'nextStep',
          key: JSON.stringify(['nextStep', nextStep.id]),
          requestId: nextStep.id,
          title: nextStep.ask ?? 'Needs your answer',
          preview: nextStep.recap ?? nextStep.ask ?? '',
          createdAtMs: 0,
        },
      ]
    : []
  // A queued prompt that needs the person is told as a next step too. It can stand beside a
  // blocked one, and its own id keeps the keys different.
  const held = findPromptNeedingPerson(view)
  if (held)
    steps.push({
      kind: 'nextStep',
      key: JSON.stringify(['nextStep', held.id]),
      requestId: held.id,
      title: 'Not sent',
      preview: `Not sent: ${held.text.slice(0, SNIPPET)}`,
      createdAtMs: 0,
    })
  const permissions = view.pendingPermissions.map(permission => ({
    ...summarizePermission(permission),
    ...askedBy(permission),
  }))
  const { pendingClientTool: tool } = view
  // A client tool is listed only if it has a question. It is marked as partial and has no option
  // id, so a list can't offer to allow it directly.
  const asked: PendingSummary[] = tool?.question
    ? [
        {
          kind: 'permission',
          key: JSON.stringify(['permission', tool.requestId]),
          requestId: tool.requestId,
          title: tool.question.title,
          preview: tool.question.title,
          createdAtMs: tool.askedAtMs ?? 0,
          detailSummary: tool.question.summary,
          detailPartial: true,
        },
      ]
    : []
  // Grouped by kind, not sorted by time. Within a group, the order of the view remains.
  return [...permissions, ...asked, ...questions, ...plans, ...steps, ...calls]
}

function listSubagents({ subagents, agentRuns, ...view }: AiSessionView): SubagentCell[] {
  // Requests of the thread's own agent put undefined into the set. That does no harm, as only ids
  // of sub-agents are looked up.
  const asked = new Set(
    [...view.pendingPermissions, ...view.pendingQuestions].map(request => request.subagentSessionId),
  )
  return [
    ...subagents.map(({ sessionId: id, state }): SubagentCell => {
      // An open request outweighs the state, so a sub-agent that is still running but has asked
      // something counts as needing the person.
      if (state?.kind === 'requiresAction' || asked.has(id)) return { id, status: 'needsYou' }
      if (state?.kind === 'running') return { id, status: 'running' }
      if (state?.failed) return { id, status: 'failed' }
      // Without a state, the sub-agent hasn't worked yet and is idle. One that was cancelled is
      // idle as well, not done. Any other end that didn't fail is done.
      return { id, status: state && state.stopReason !== 'cancelled' ? 'done' : 'idle' }
    }),
    ...agentRuns.map(({ asks, outcome, runId: id }): SubagentCell => {
      // A run without an outcome is still under way. Every outcome other than "done" is shown as
      // failed.
      if (!outcome) return { id, status: asks ? 'needsYou' : 'running' }
      return { id, status: outcome === 'done' ? 'done' : 'failed' }
    }),
  ]
}

/** Summarises a thread for lists. Reads only the thread's end, so that long threads take no longer. */
export function summarizeThread(view: AiSessionView, details: ThreadDetails): AiThreadSummary {
  // Undefined before the first answer. The snippet, the headline and the file changes are then
  // null, and the list of tools is empty.
  const last = view.turns.findLast(({ role }) => role === 'assistant')
  const tools = last ? lastTools(last) : []
  const { threadId, provider, cwd, projectRootPath, purpose, agent, mode, archived, unreadBadge, status } =
    view
  const changes = last?.fileChanges
  const agents = listSubagents(view)
  // Counts over all agents, so the totals stay right even if the grid shows only the first GRID of
  // them.
  const countOf = (status: SubagentCell['status']) => agents.filter(agent => agent.status === status).length
  // Tasks that have ended are left out of both the count and the short list.
  const background = view.backgroundTasks.filter(({ state }) => state === 'running')
  return {
    threadId,
    title: threadTitle(view, details),
    firstPrompt: details.firstPrompt,
    provider,
    cwd,
    projectRootPath,
    purpose,
    agent,
    mode,
    model: view.model,
    effort: view.effort,
    speed: view.speed,
    totalCostUsd: view.totalCostUsd,
    totalInputTokens: view.totalInputTokens,
    totalOutputTokens: view.totalOutputTokens,
    contextUsedTokens: view.contextUsedTokens,
    contextSize: view.contextSize,
    generatedTitle: details.generatedTitle,
    createdAt: new Date(details.createdAtMs).toISOString(),
    updatedAt: new Date(details.updatedAtMs).toISOString(),
    // If no prompt was sent yet, counts those in the queue, because threads without turns aren't listed.
    turnCount: view.turns.filter(({ role }) => role === 'user').length || view.queuedPrompts.length,
    archived,
    pinned: details.pinned,
    unreadBadge: archived ? null : unreadBadge,
    activity: activityOf(view),
    busy: isSessionBusy(view) || (status === 'awaiting-input' && view.backendSessionId !== null),
    status,
    error: view.error,
    pending: summarizePending(view),
    lastPendingInputResolution: view.lastPendingInputResolution,
    runtimeSessionKey: view.backendSessionId,
    snippet: (last && firstText(last, SNIPPET)) || null,
    headline: (last && lastText(last, HEADLINE)) || null,
    tools: tools.map(({ id, name, displayName, outcome, streaming, success }) => ({
      name: view.subagents.find(({ sessionId }) => sessionId === id)?.title ?? displayName ?? name,
      // Calls that were stopped or declined are shown as failed.
      state: streaming ? 'running' : success === false || outcome ? 'failed' : 'done',
    })),
    fileChanges: changes
      ? {
          filesChanged: changes.filesChanged,
          totalAdditions: changes.totalAdditions,
          totalDeletions: changes.totalDeletions,
        }
      : null,
    subagents: { total: agents.length, running: countOf('running'), needsYou: countOf('needsYou') },
    background: { running: background.length },
    backgroundTop: background.slice(0, BACKGROUND_TASKS).map(({ command, name, outputTail, title }) => ({
      command: command ?? title ?? name ?? '',
      ...(outputTail?.trim() && { output: outputTail.trim().split('\n').at(-1)!.slice(-OUTPUT) }),
    })),
    grid: agents.slice(0, GRID),
    lastTurnId: last?.id ?? null,
    lastPromptId: view.turns.findLast(isPrompt)?.id,
    lastTurnCompletedAtMs: details.lastTurnCompletedAtMs,
    ...(last?.stopped && { lastTurnStopped: true }),
    ...(last?.steered && { lastTurnSteered: true }),
    agentNotification: details.agentNotification ?? null,
    link: view.link,
    links: [],
    origin: view.origin,
  }
}
