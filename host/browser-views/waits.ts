import type { GuestPage } from '../runtime/index.ts'
import { pageMatches } from './page-scripts/elements.ts'
import { runInPage } from './run-in-page.ts'

const DEFAULT_WAIT_MS = 10_000
const MAX_WAIT_MS = 60_000
const POLL_MS = 100

export const rest = (ms = POLL_MS): Promise<void> => new Promise(resolve => setTimeout(resolve, ms))
const waitBudget = (ms: number | undefined) =>
  Number.isFinite(ms) && ms! > 0 ? Math.min(ms!, MAX_WAIT_MS) : DEFAULT_WAIT_MS

/** Waits until the page has loaded. If that takes too long, there is no error, and the page is used as it is. */
export async function waitForLoad(guest: GuestPage, timeoutMs?: number): Promise<void> {
  const until = Date.now() + waitBudget(timeoutMs)
  do await rest()
  while (guest.state().loading && Date.now() < until)
}

export async function waitFor(
  guest: GuestPage,
  { selector, text, timeoutMs }: { text?: string; selector?: string; timeoutMs?: number },
): Promise<void> {
  if (!text && !selector) return waitForLoad(guest, timeoutMs)
  const budget = waitBudget(timeoutMs)
  const late = rest(budget).then(() => false)
  for (const until = Date.now() + budget; Date.now() < until; await rest()) {
    const matches = runInPage(guest, pageMatches, { text, selector }).catch(() => false)
    // Stops waiting when the time is up, because a busy page may not answer at all.
    if (await Promise.race([matches, late])) return
  }
  const what = [text && `text ${JSON.stringify(text)}`, selector && `selector ${selector}`]
  throw new Error(`Timed out after ${budget} ms waiting for ${what.filter(Boolean).join(' and ')}`)
}
