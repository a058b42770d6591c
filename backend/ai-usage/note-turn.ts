/*
 * Records the tokens and cost of each answer, and updates the budgets and today's numbers from
 * them. Turns of a thread and loose answers are both brought into one shape and go through the
 * same function, which settles the cost, adds it to the day's spending, stores the turn and then
 * announces the new totals. After a turn of Codex, its limits are also read from the session's
 * log. Failures are logged and don't reach the caller.
 */
import { randomUUID } from 'node:crypto'
import { baseAgentId } from '@shared/agent-ids.ts'
import type { AiSessionView } from '@shared/ai/session-records.ts'
import type { AiSessionSpec } from '@shared/ai/session-spec.ts'
import { agentEnvironment } from '../agents/agent-process.ts'
import { resolveAgent } from '../agents/resolve-agent.ts'
import type { TurnUsage } from '../agents/turn-usage.ts'
import type { Backend } from '../service.ts'
import { readSettings } from '../settings/settings-service.ts'
import { listProjects } from '../workspace/app-data.ts'
import { billingOf } from './billing.ts'
import { noteCost, startOfDay } from './budgets.ts'
import { noteLimits } from './limits.ts'
import { readCodexWindows } from './plan-limits.ts'
import { estimateCost } from './prices.ts'
import { type UsedTurn, UsageStore } from './usage-store.ts'

export interface LooseAnswer {
  spec: Pick<AiSessionSpec, 'agentId' | 'cwd' | 'projectRootPath' | 'speed'>
  model: string | null
  modelName: string | null
  usage: TurnUsage | null
  toldUsd: number
}

interface Use extends Pick<
  UsedTurn,
  'model' | 'modelName' | 'providerId' | 'speed' | 'threadId' | 'title' | 'turnId'
> {
  root: string
  usage: TurnUsage | null
  toldUsd: number
}
async function note(backend: Backend, { root, toldUsd, usage, ...turn }: Use): Promise<void> {
  // A reported cost of 0 counts as none, so without usage there is nothing to record.
  if (!usage && !toldUsd) return
  const { documents } = backend.database
  const { providerId } = turn
  // If the person has chosen no model, the one that the agent reports is used.
  const model = turn.model ?? usage?.models[0]?.model ?? null
  // A cost that the agent reports takes precedence over an estimate. The two amounts can differ:
  // for a new model without a listed price, costUsd is null while budgetUsd uses the price of the
  // maker's main model.
  const { budgetUsd, costUsd } =
    toldUsd || !usage
      ? { budgetUsd: toldUsd, costUsd: toldUsd }
      : await estimateCost(providerId, model, usage)
  const atMs = Date.now()
  const billing = billingOf(documents, providerId)
  // With a subscription, nothing has to be paid for each use, so it doesn't count towards a budget.
  if (billing !== 'plan') noteCost(documents, providerId, budgetUsd, atMs)
  const store = new UsageStore(() => backend.database)
  // The cost stays null if it is unknown, and isn't replaced by the amount that counted towards
  // the budget. The project is null if the root isn't one of the listed projects.
  store.note({
    ...turn,
    model,
    atMs,
    projectRoot: listProjects(documents).find(({ path }) => path === root)?.path ?? null,
    billing,
    inputTokens: usage?.allInputTokens ?? 0,
    outputTokens: usage?.outputTokens ?? 0,
    costUsd,
  })
  // Comes after both writes, because the usage service answers this event by reading limits and
  // budgets again.
  backend.emit('ai-usage:today', store.readToday(startOfDay(atMs).getTime()))
}
const tellFailure = (error: unknown) => console.error('[ai] what a turn used could not be noted:', error)

/** Records what a turn has used. Errors are only logged, so that the thread can continue. */
export async function noteTurn(
  backend: Backend,
  view: AiSessionView,
  turnId: string,
  usage: TurnUsage | null,
): Promise<void> {
  try {
    // Undefined if the view doesn't contain the turn. The reported cost is then 0, and only the
    // usage counts.
    const stats = view.turns.find(({ id }) => id === turnId)?.completionStats
    const { cliSessionId, cwd, projectRootPath, provider, speed, threadId, label } = view
    await note(backend, {
      turnId,
      threadId,
      title: label,
      root: projectRootPath ?? cwd,
      providerId: provider,
      model: view.model ?? null,
      modelName: stats?.modelName ?? null,
      speed: speed ?? null,
      usage,
      toldUsd: stats?.costUsd ?? 0,
    })
    // Reached even if the turn had nothing to record, but not if recording it has thrown.
    if (baseAgentId(provider) !== 'codex-acp' || !cliSessionId) return
    // The environment is that of this account, so that a CODEX_HOME of its own leads to its own
    // logs.
    const env = agentEnvironment(resolveAgent(readSettings(backend.database.documents), provider))
    const windows = readCodexWindows(cliSessionId, env, Date.now())
    // Null means that the log held no limits, and those stored earlier are kept.
    if (windows) noteLimits(backend, provider, windows)
  } catch (error) {
    tellFailure(error)
  }
}
export async function noteAnswer(backend: Backend, { spec, ...answer }: LooseAnswer): Promise<void> {
  const { agentId: providerId, cwd, projectRootPath, speed = null } = spec
  const root = projectRootPath ?? cwd
  // A loose answer has no turn to take an id from, so it gets a random one.
  const turn = { turnId: randomUUID(), threadId: '', title: '', root, providerId, speed }
  await note(backend, { ...turn, ...answer }).catch(tellFailure)
}
