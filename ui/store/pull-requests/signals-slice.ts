/*
 * Keeps each project's pull request signals in the app state and turns pull request news into
 * notifications. Signals arrive in two ways, as events and through a catch-up request at load, and
 * both pass through the same apply function. News isn't stored: it is checked against the
 * notification settings and then sent or dropped.
 */
import type { CommandResult } from '@shared/contract/index.ts'
import type { PullRequestHappening, PullRequestNews } from '@shared/pull-requests/polling.ts'
import type { PullRequestSignals } from '@shared/pull-requests/records.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { keepNewer } from '@/model/pull-requests/keep-newer.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { createStaleResultGuard } from '../app/stale-results.ts'
import type { StoreArea } from '../app/store-area.ts'
import type { NotificationDispatcher } from '../inbox/notification-dispatcher.ts'

type CatchUpCommand = 'get_pull_request_signals' | 'get_pull_request_availability'

/** Loads what the backend had reported before this page subscribed to its events. */
export async function catchUpPullRequestData<N extends CatchUpCommand>(
  state: Pick<AppState, 'backendHealth'>,
  command: N,
  apply: (record: CommandResult<N>[number]) => void,
  label: string,
): Promise<void> {
  if (!hasBackend()) return
  // Created before the request, so that it can tell afterwards whether the answer still counts.
  const isCurrent = createStaleResultGuard(state)
  try {
    const records = await invokeBackend(command, { cwd: null })
    if (isCurrent()) for (const record of records ?? []) apply(record)
  } catch (error) {
    // The error ends here, so a failed catch-up doesn't make the load reject.
    console.error(`[pull-requests] ${label} catch-up failed`, error)
  }
}

/**
 * A kind without a text here is never notified, whatever the settings say.
 */
const NEWS: Partial<Record<PullRequestHappening, string>> = {
  reviewRequested: 'Review requested',
  checksFailed: 'Checks failed',
  merged: 'Merged',
  reviewSubmitted: 'Review submitted',
}

/**
 * Reports which pull requests need attention, and shows notifications about them. Part of the first window, so that this works
 * before a pull request is opened.
 */
export function createPullRequestSignalsArea(
  state: AppState,
  notifications: Pick<NotificationDispatcher, 'sendNotification'>,
): StoreArea {
  const { signalsByProjectId } = state.pullRequests
  const apply = (signals: PullRequestSignals) => {
    // Signals that arrive late for a removed project are ignored. Without this check they would
    // bring back the entry that followProject deleted.
    if (state.data.projects.some(({ id }) => id === signals.projectId))
      keepNewer(signalsByProjectId, signals.projectId, signals)
  }
  const load = () => catchUpPullRequestData(state, 'get_pull_request_signals', apply, 'signal')
  async function tell({ kind, projectId, pullRequest }: PullRequestNews): Promise<void> {
    const body = NEWS[kind]
    if (!body || kind === 'opened') return
    const { projectOverrides, pullRequests } = state.settings.notifications
    const own = projectOverrides[projectId]
    // A project's own settings replace the general ones completely once enabled. If merged is on
    // in general but off in the enabled project settings, no notification is sent; if those aren't
    // enabled, the general value counts.
    if (!(own?.enabled ? own.pullRequests : pullRequests)[kind]) return
    const { number, repoFullName, title } = pullRequest
    const target = { projectId, pullRequest: number, repoFullName }
    // A notification that can't be sent is only logged, so the event handler doesn't reject.
    await notifications.sendNotification(`#${number} ${title}`, body, { target }).catch(console.warn)
  }
  return {
    operations: {},
    events: { 'git:pull-request-signals': apply, 'git:pull-request-news': tell },
    loads: { load: [load] },
    followProject({ kind, projectId }) {
      if (kind === 'removed') delete signalsByProjectId[projectId]
    },
  }
}
