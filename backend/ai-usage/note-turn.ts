import { baseAgentId } from '@shared/agent-ids.ts'
import type { AiSessionView } from '@shared/ai/session-records.ts'
import type { TurnUsage } from '../agents/agent-session.ts'
import type { Backend } from '../service.ts'
import { listProjects } from '../workspace/app-data.ts'
import { billingOf } from './billing.ts'
import { noteCost, startOfDay } from './budgets.ts'
import { noteLimits } from './limits.ts'
import { readCodexWindows } from './plan-limits.ts'
import { estimateCost } from './prices.ts'
import { UsageStore } from './usage-store.ts'

/** Remembers what a turn used. A failure here must not end the thread. */
export async function noteTurn(
  backend: Backend,
  view: AiSessionView,
  turnId: string,
  usage: TurnUsage | null,
): Promise<void> {
  try {
    const stats = view.turns.find(({ id }) => id === turnId)?.completionStats
    const told = stats?.costUsd ?? 0
    if (!usage && !told) return
    const { cliSessionId, cwd, projectRootPath, provider, speed, threadId, label } = view
    const model = view.model ?? null
    const root = projectRootPath ?? cwd
    const costUsd = told || (usage && (await estimateCost(provider, model, usage)))
    const { documents } = backend.database
    const atMs = Date.now()
    if (costUsd) noteCost(documents, provider, costUsd, atMs)
    const store = new UsageStore(() => backend.database)
    store.note({
      atMs,
      turnId,
      threadId,
      title: label,
      projectRoot: listProjects(documents).find(({ path }) => path === root)?.path ?? null,
      providerId: provider,
      model,
      modelName: stats?.modelName ?? null,
      speed: speed ?? null,
      billing: billingOf(documents, provider),
      inputTokens: usage?.allInputTokens ?? 0,
      outputTokens: usage?.outputTokens ?? 0,
      costUsd: costUsd ?? null,
    })
    const windows =
      baseAgentId(provider) === 'codex-acp' && cliSessionId ? readCodexWindows(cliSessionId, atMs) : null
    if (windows) noteLimits(backend, provider, windows)
    backend.emit('ai-usage:today', store.readToday(startOfDay(atMs).getTime()))
  } catch (error) {
    console.error('[ai] what a turn used could not be noted:', error)
  }
}
