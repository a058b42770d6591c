import type { AiUsageLimits } from '@shared/contract/ai-usage.ts'
import { callAt } from '../call-at.ts'
import type { Backend, Service } from '../service.ts'
import { startOfDay } from './budgets.ts'
import { readLimits } from './limits.ts'
import { UsageStore } from './usage-store.ts'

export function createAiUsageService(backend: Backend): Service {
  const store = new UsageStore(() => backend.database)
  const readToday = () => store.readToday(startOfDay(Date.now()).getTime())
  let cancel = () => {}
  /**
   * Sends new numbers to the page when a day ends, or the period of a subscription's limit. What was used begins at zero then.
   */
  function waitForNext({ providers }: AiUsageLimits): void {
    cancel()
    const now = Date.now()
    const ends = providers.flatMap(({ windows }) => windows.flatMap(({ resetsAtMs }) => resetsAtMs ?? []))
    const next = Math.min(startOfDay(now, 1).getTime(), ...ends.filter(end => end > now))
    cancel = callAt(next, () => backend.emit('ai-usage:today', readToday()))
  }
  function tell(): void {
    const limits = readLimits(backend)
    backend.emit('ai-usage:limits', limits)
    waitForNext(limits)
  }
  backend.onEvent('ai-usage:today', tell)
  backend.onEvent('settings:changed', tell)
  backend.onEvent('agent-auth:changed', tell)
  return {
    handlers: {
      get_ai_usage_limits() {
        const limits = readLimits(backend)
        waitForNext(limits)
        return limits
      },
      get_ai_usage_today: readToday,
      refresh_ai_usage_limits() {
        // There is nothing to ask for, because agents report their limits along with their answers.
        tell()
        return null
      },
      get_ai_usage_report: ({ query }) => store.report(query),
    },
    close: () => cancel(),
  }
}
