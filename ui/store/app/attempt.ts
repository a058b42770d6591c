import { toErrorMessage } from '@shared/errors.ts'
import type { AppState } from '@/model/app/app-state.ts'

/**
 * Does something for the person, who is told on the page if it fails: perhaps late and elsewhere, so `failure` names it. Says
 * whether it went well.
 */
export async function attempt(
  state: Pick<AppState, 'error'>,
  work: Promise<unknown> | (() => unknown),
  failure = '',
): Promise<boolean> {
  try {
    await (typeof work === 'function' ? work() : work)
    // Done at the second try: what was told of the first is over.
    if (failure && state.error.startsWith(failure)) state.error = ''
    return true
  } catch (error) {
    state.error = `${failure} ${toErrorMessage(error)}`.trim()
    return false
  }
}
