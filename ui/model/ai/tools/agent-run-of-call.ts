/*
 * Links a tool call to the agent run it started: by the run id in the unwrapped output, else by
 * handle and time, else by title or report.
 */
import type { AgentRun } from '@shared/ai/thread-work.ts'
import { isRecord, textOf, toolCallArguments, unwrapToolOutput } from '../tool-values.ts'
import type { ToolPart } from '../ui-message.ts'

const TITLE_LENGTH = 80

/** The run that a `call_agent` call started; null when several runs could be meant. */
export function findAgentRunForCall(part: ToolPart, runs: readonly AgentRun[]): AgentRun | null {
  if (part.outcome === 'declined') return null
  const output = unwrapToolOutput(part.output)
  // An id settles the matter: if no run has it, the result is null and nothing is guessed from
  // times.
  if (isRecord(output) && output.runId) return runs.find(({ runId }) => runId === output.runId) ?? null

  const { handle, message } = toolCallArguments(part.input)
  const { completedAtMs = Infinity, startedAtMs } = part
  const candidates = runs.filter(
    run =>
      run.agent.handle === textOf(handle).replace(/^@/, '') &&
      run.startedAtMs >= (startedAtMs ?? 0) &&
      run.startedAtMs <= completedAtMs,
  )
  // Without a start time the window reaches back to 0, so even a single candidate must pass the
  // test below.
  if (candidates.length === 1 && startedAtMs) return candidates[0]!
  // Splits by code point, so the cut at 80 leaves surrogate pairs intact.
  const firstLine = [...textOf(message).split('\n', 1)[0]!].slice(0, TITLE_LENGTH).join('')
  const certain = candidates.filter(
    ({ agent, report, title }) =>
      title === `${agent.name}: ${firstLine}` || (typeof output === 'string' && report === output),
  )
  return certain.length === 1 ? certain[0]! : null
}
