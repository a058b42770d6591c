import type { AiUsageLimits } from '@shared/contract/ai-usage.ts'
import type { Backend, Service } from '../service.ts'
import { startOfDay } from './budgets.ts'
import { readLimits } from './limits.ts'
import { UsageStore } from './usage-store.ts'

const LOOK_MS = 5 * 60_000

export function createAiUsageService(backend: Backend): Service {
  const store = new UsageStore(() => backend.database)
  const readToday = () => store.readToday(startOfDay(Date.now()).getTime())
  let timer: ReturnType<typeof setTimeout> | undefined
  /**
   * Sends new numbers to the page when a day ends, or the period of a subscription's limit. What was used begins at zero then.
   */
  function waitForNext({ providers }: AiUsageLimits): void {
    clearTimeout(timer)
    const now = Date.now()
    const ends = providers.flatMap(({ windows }) => windows.flatMap(({ resetsAtMs }) => resetsAtMs ?? []))
    const next = Math.min(startOfDay(now, 1).getTime(), ...ends.filter(end => end > now))
    // Checks the clock again and again, because timers stand still while the computer sleeps.
    const look = () => {
      if (Date.now() >= next) backend.emit('ai-usage:today', readToday())
      else timer = setTimeout(look, Math.min(next - Date.now(), LOOK_MS)).unref()
    }
    look()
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
    close: () => clearTimeout(timer),
  }
}
