import type { Backend } from '../service.ts'
import { readSettings } from '../settings/settings-service.ts'
import { whenConnected } from '../when-connected.ts'
import { startOfDay } from './budgets.ts'

const MINUTE_MS = 60_000

/** Notices when budgets have changed or begin anew, so that work which a spent budget has held back can go on. */
export class BudgetWatch {
  private known: string | undefined
  private readonly listeners: (() => void)[] = []
  // After a night's sleep, the agents need a network for what goes on with the new day.
  private readonly timer = setInterval(() => void whenConnected().then(() => this.check()), MINUTE_MS).unref()

  constructor(private readonly backend: Backend) {
    backend.onEvent('settings:changed', () => this.check())
  }
  follow(listener: () => void): void {
    this.listeners.push(listener)
  }
  private check(): void {
    const { documents } = this.backend.database
    const { aiUsageBudgetAction, aiUsageDailyBudgets, aiUsageWeeklyCap } = readSettings(documents)
    // Each budget begins anew with a day.
    const day = startOfDay(Date.now()).getTime()
    const budgets = JSON.stringify([aiUsageBudgetAction, aiUsageDailyBudgets, aiUsageWeeklyCap, day])
    if (this.known === budgets) return
    this.known = budgets
    for (const listener of this.listeners) listener()
  }
  close(): void {
    clearInterval(this.timer)
  }
}
