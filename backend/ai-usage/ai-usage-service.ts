import type { Backend, Service } from '../service.ts'
import { startOfDay } from './budgets.ts'
import { readLimits } from './limits.ts'
import { UsageStore } from './usage-store.ts'

/** What agents cost, and how much of their plans is left. */
export function createAiUsageService(backend: Backend): Service {
  const store = new UsageStore(() => backend.database)
  const tell = () => backend.emit('ai-usage:limits', readLimits(backend))
  backend.onEvent('ai-usage:today', tell)
  backend.onEvent('settings:changed', tell)
  backend.onEvent('agent-auth:changed', tell)
  return {
    handlers: {
      get_ai_usage_limits: () => readLimits(backend),
      get_ai_usage_today: () => store.readToday(startOfDay(Date.now()).getTime()),
      refresh_ai_usage_limits() {
        // Agents tell it with their answers; nobody else is asked.
        tell()
        return null
      },
      get_ai_usage_report: ({ query }) => store.report(query),
    },
  }
}
