/*
 * Folds the events of a background run into a small progress record of turns, activity and
 * percentage. The caller owns that record: it passes the latest one to `follow` and keeps what
 * comes back, while the reader itself remembers the tool calls by id and counts denied ones. A
 * call has to be known through `follow` or `readView` before a later event with its id can be
 * recognised as a report or as a denial of an own tool. `reset` empties this memory.
 */
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import type { AiSessionView } from '@shared/ai/session-records.ts'
import { isRecord, parseMaybeJson, textOf } from '../tool-values.ts'
import { toolServerAndName } from '../tools/tool-kinds.ts'
import { isDeniedToolFailure } from '../transcript/turn-failure.ts'

/** Progress of a background agent that reports its result through a tool. */
export interface ReportRunProgress {
  turns: number
  activity: string | null
  percent: number | null
}
export const NO_PROGRESS: ReportRunProgress = { turns: 0, activity: null, percent: null }

export interface ReportRunTools {
  labels: Readonly<Record<string, string>>
  fileReadTool: string
  progressTool: string
  /** The tool that stores the result. Its success ends the run. */
  reportTool: string
}
interface ToolCall {
  name: string
  input?: unknown
  locations?: readonly { path: string }[] | null
}
const OWN_SERVER = /^velmora-/

export function createReportRunReader(tools: ReportRunTools) {
  const { fileReadTool, labels, progressTool, reportTool } = tools
  // `Object.hasOwn` keeps inherited names such as `toString` from counting as labelled tools.
  const isKnown = (tool: string) => tool === progressTool || Object.hasOwn(labels, tool)
  /** Tool calls by id: the event for a completed call doesn't name the tool. */
  const calls = new Map<string, ToolCall>()
  let deniedToolCalls = 0

  // Gives a tool name only when the server has the expected prefix and the tool is the progress
  // tool or has a label. A tool of the same name on another server yields null, so it can't set
  // the percentage.
  function ownToolOf({ input, name }: ToolCall): string | null {
    const { server, tool } = toolServerAndName(name, input)
    return server && OWN_SERVER.test(server) && isKnown(tool) ? tool : null
  }
  function percentOf(call: ToolCall): number | null {
    if (ownToolOf(call) !== progressTool) return null
    const input = parseMaybeJson(call.input)
    if (!isRecord(input)) return null
    // The value may sit at the top level or one level down, so both `{ percent: 40 }` and `{
    // arguments: { percent: 40 } }` give 40.
    const percent = input.percent ?? (isRecord(input.arguments) ? input.arguments.percent : null)
    if (typeof percent !== 'number' || !Number.isFinite(percent)) return null
    // 104.6 becomes 105 and then 100, and -3 becomes 0. NaN would pass through this clamping,
    // which is why it is rejected above.
    return Math.min(100, Math.max(0, Math.round(percent)))
  }
  function activityOf(call: ToolCall): string | null {
    const { tool } = toolServerAndName(call.name, call.input)
    // Null makes `withCall` keep the previous activity, so a progress update doesn't hide what the
    // agent is working on.
    if (tool === progressTool) return null
    const input = parseMaybeJson(call.input)
    const path = call.locations?.[0]?.path || (isRecord(input) && textOf(input.path)) || null
    if (tool === fileReadTool && path) return `Reading ${path}`
    return labels[tool] ?? (path ? `${tool} ${path}` : tool)
  }
  function withCall(progress: ReportRunProgress, call: ToolCall): ReportRunProgress {
    const percent = percentOf(call)
    return {
      ...progress,
      activity: activityOf(call) ?? progress.activity,
      // The agent may lower its estimate, but the progress bar never goes back.
      percent: percent === null ? progress.percent : Math.max(percent, progress.percent ?? 0),
    }
  }

  return {
    reset(): void {
      calls.clear()
      deniedToolCalls = 0
    },
    deniedToolCalls: () => deniedToolCalls,
    follow(progress: ReportRunProgress, event: AiSessionEvent): ReportRunProgress {
      if (event.kind === 'turn-complete') return { ...progress, turns: progress.turns + 1 }
      if (event.kind === 'tool-start') {
        const call = { name: event.toolName, input: event.input, locations: event.locations }
        calls.set(event.toolId, call)
        return withCall(progress, call)
      }
      const isOwn = (toolId: string) => !!calls.get(toolId) && ownToolOf(calls.get(toolId)!) !== null
      // A failed call leaves the progress record as it is. Only the counter changes, and only for
      // calls that `ownToolOf` accepts.
      if (isDeniedToolFailure(event, ({ toolId }) => isOwn(toolId))) deniedToolCalls++
      return progress
    },
    isReport(event: AiSessionEvent): boolean {
      // Both a failed completion and an id that was not recorded give false here.
      const call = event.kind === 'tool-complete' && event.success && calls.get(event.toolId)
      return !!call && toolServerAndName(call.name, call.input).tool === reportTool
    },
    // Rebuilds the progress from a stored view: it counts the assistant turns that no longer
    // stream, then replays their calls in order, so the last activity and the highest percentage
    // remain.
    readView({ turns }: Pick<AiSessionView, 'turns'>): ReportRunProgress {
      const answers = turns.filter(({ role }) => role === 'assistant')
      const done = { ...NO_PROGRESS, turns: answers.filter(({ streaming }) => !streaming).length }
      const used = answers.flatMap(({ items }) =>
        items.flatMap(item => (item.kind === 'tool' ? item.call : [])),
      )
      // Recorded as well, so that a completion arriving after the view was read still finds its
      // call.
      for (const call of used) calls.set(call.id, call)
      return used.reduce<ReportRunProgress>(withCall, done)
    },
  }
}
