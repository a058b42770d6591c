/*
 * Starts, finds, follows and cancels an agent run, and turns its session events into a status,
 * progress and a failure for the pane. A started or found run is put in `run`, then `observe`
 * takes out an event lease and reads what has already happened, while later events go through
 * `handle`. A run counts as successful only when the stored grouping carries its thread ID.
 * `generation` and `run` are shared by all these paths, and they are checked again after an await
 * because a person's action may have replaced the run meanwhile.
 */
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { SemanticGroupingRun, StoredSemanticGrouping } from '@shared/pull-requests/semantic-grouping.ts'
import { computed, type ComputedRef, onScopeDispose, type Ref, ref, shallowRef } from 'vue'
import {
  createReportRunReader,
  NO_PROGRESS,
  type ReportRunProgress,
} from '@/model/ai/runs/report-run-progress.ts'
import { classifyTurnFailure, type TurnFailure } from '@/model/ai/transcript/turn-failure.ts'
import {
  GROUPING_FAILURES,
  GROUPING_TOOLS,
  NOT_REPORTED,
  NOT_STORED,
  type SemanticGroupingStatus,
} from '@/model/pull-requests/semantic/grouping-run.ts'
import {
  getActivePlatformAdapter,
  hasBackend,
  invokeBackend,
  subscribeBackendEvent,
} from '@/platform/backend-bridge.ts'
import { useSessionEventLeases } from '@/store/ai/sessions/view-interest.ts'
import {
  findSemanticGroupingRun,
  type GroupedPullRequest,
  readSemanticGroupingRun,
} from '@/store/pull-requests/semantic-grouping-runs.ts'

export interface GroupingRun {
  status: Ref<SemanticGroupingStatus>
  progress: Readonly<Ref<ReportRunProgress>>
  failure: Readonly<Ref<TurnFailure | null>>
  /**
   * Null while a start is still pending and after the run has ended, failed or been cancelled.
   */
  liveThreadId: ComputedRef<string | null>
  /**
   * Keeps its value after the run ends, until the next run begins.
   */
  updating: Readonly<Ref<boolean>>
  /**
   * Does nothing while another run is loading, without a binding or without a backend.
   */
  startWith: (start: () => Promise<SemanticGroupingRun | null>, isUpdate: boolean) => Promise<void>
  /** Follows a run of the agent that was started earlier. */
  reconnect: () => Promise<void>
  cancel: () => Promise<void>
}

const LOG = '[semantic-changes]'
/**
 * Catches its own errors, so callers can leave the promise unawaited.
 */
async function cancelRun(threadId: string): Promise<void> {
  try {
    await invokeBackend('cancel_pull_request_semantic_grouping', { threadId })
  } catch (error) {
    console.error(`${LOG} cancelling the run failed:`, error)
  }
}

/** Follows the agent run that groups a pull request's changes. The run continues without a visible pane. */
export function useSemanticGroupingRun(source: {
  binding: () => GroupedPullRequest | null
  loadStored: () => Promise<StoredSemanticGrouping | null>
  hasStored: () => boolean
  sendFollowUp: (threadId: string) => Promise<boolean>
}): GroupingRun {
  const { binding, hasStored, loadStored, sendFollowUp } = source
  const status = ref<SemanticGroupingStatus>('empty')
  const progress = shallowRef(NO_PROGRESS)
  const failure = shallowRef<TurnFailure | null>(null)
  const updating = ref(false)
  // Must be shallow. `observe` compares the held object with the one it was given, and a deep ref
  // would return a reactive proxy that never equals it.
  const run = shallowRef<SemanticGroupingRun | null>(null)
  const reader = createReportRunReader(GROUPING_TOOLS)
  const leases = useSessionEventLeases()
  /** Increases with each action of the person, so that older answers are dropped. */
  let generation = 0
  let isGone = false
  let isReminded = false

  // With `run` empty, further session events are ignored and `isFollowed` is false for handlers
  // that are still waiting.
  function detach(): void {
    leases.clear()
    run.value = null
  }
  // Resets everything that belongs to the previous run and returns the generation that the caller
  // compares after its own awaits.
  function begin(isUpdate: boolean): number {
    detach()
    reader.reset()
    isReminded = false
    progress.value = NO_PROGRESS
    failure.value = null
    updating.value = isUpdate
    status.value = 'loading'
    return ++generation
  }
  const rest = () => (status.value = hasStored() ? 'ready' : 'empty')
  const classify = (message: string | null, doneReason: string | null = null) =>
    classifyTurnFailure({ message, doneReason, deniedToolCalls: reader.deniedToolCalls() }, GROUPING_FAILURES)
  async function fail(reason: TurnFailure): Promise<void> {
    // Taken before the stored groups are loaded, so that a start or cancellation during the load
    // wins and the old failure is not shown over it.
    const begun = ++generation
    detach()
    // During an update, a preview is shown. After a failure, show the stored groups again.
    if (updating.value) await loadStored()
    if (begun !== generation) return
    failure.value = reason
    status.value = 'error'
  }
  // Tells whether the stored grouping comes from this run. The result is true even if the run is
  // no longer followed, but the status changes only if it still is. Callers that get false must
  // check `isFollowed` before they report a failure.
  async function hasReported(followed: SemanticGroupingRun): Promise<boolean> {
    const stored = await loadStored()
    if (stored?.threadId !== followed.threadId) return false
    if (run.value?.threadId === followed.threadId) {
      generation++
      detach()
      status.value = 'ready'
    }
    return true
  }
  const isFollowed = ({ threadId }: SemanticGroupingRun) => run.value?.threadId === threadId

  /** Subscribes to the run's events and reads what happened before. */
  async function observe(followed: SemanticGroupingRun): Promise<void> {
    const place = binding()
    if (!place) return
    try {
      await leases.ensure(followed.sessionKey)
      const { isOver, view } = await readSemanticGroupingRun(place, followed)
      // Compares the object and not the thread ID, so an answer for an earlier start or reconnect
      // is dropped even if the thread is the same.
      if (run.value !== followed) return
      if (view) progress.value = reader.readView(view)
      // The run may have ended before the lease was in place. No final event would arrive then, so
      // the result is settled here.
      if (isOver && !(await hasReported(followed)) && isFollowed(followed))
        await fail(classify(view?.error ?? NOT_REPORTED))
    } catch (error) {
      // The backend can't be reached. The run is read again when it is back.
      console.error(`${LOG} following the run failed:`, error)
    }
  }
  // Asks the agent once per run to report its groups. True means that the follow-up was sent and
  // the caller must not report a failure.
  async function remind(followed: SemanticGroupingRun): Promise<boolean> {
    if (isReminded) return false
    // Set before the await, so that a second final event arriving meanwhile can't send another
    // reminder.
    isReminded = true
    try {
      if (!(await sendFollowUp(followed.threadId))) return false
    } catch (error) {
      console.error(`${LOG} nudging the run to report failed:`, error)
      return false
    }
    // The person may have cancelled or replaced the run while the follow-up was being sent. The
    // follow-up would set the old thread working again, so it is cancelled, unless the pane is
    // gone, in which case the run may continue.
    if (isFollowed(followed)) void observe(run.value!)
    else if (!isGone) void cancelRun(followed.threadId)
    return true
  }
  // Calls are not queued, so a report and the end of the turn can be handled at the same time.
  // Whichever finds the stored grouping first detaches the run, and the other then stops at
  // `isFollowed`.
  async function handle(followed: SemanticGroupingRun, event: AiSessionEvent): Promise<void> {
    progress.value = reader.follow(progress.value, event)
    if (event.kind === 'error') return await fail(classify(event.message))
    if (reader.isReport(event)) {
      if (!(await hasReported(followed)) && isFollowed(followed)) await fail(classify(NOT_STORED))
    } else if (event.kind === 'done') {
      if (await hasReported(followed)) return
      if (!isFollowed(followed)) return
      const reason = classify(NOT_REPORTED, event.reason)
      // Only an unexplained end is worth a reminder. A cancelled turn or a recognised failure is
      // shown directly.
      const isForgotten = event.reason !== 'cancelled' && reason.kind === 'generic'
      if (isForgotten && (await remind(followed))) return
      if (isFollowed(followed)) await fail(reason)
    }
  }
  const subscribed = subscribeBackendEvent('ai-session:event', ({ event, sessionKey }) => {
    if (run.value?.sessionKey === sessionKey) void handle(run.value, event)
  })
  const unfollowBackend = getActivePlatformAdapter().connectivity.onReady(() => {
    if (!run.value) return
    // The leases are dropped first, so that `observe` requests them again on the restored
    // connection and then reads what was missed.
    leases.clear()
    void observe(run.value)
  })
  // Disposal stops following but does not cancel the run. The raised generation makes pending
  // answers stale, and the subscription is removed once its promise has resolved.
  onScopeDispose(() => {
    isGone = true
    generation++
    run.value = null
    unfollowBackend()
    void subscribed.then(unsubscribe => unsubscribe())
  })

  return {
    status,
    progress,
    failure,
    updating,
    liveThreadId: computed(() => run.value?.threadId ?? null),
    async startWith(start, isUpdate) {
      if (status.value === 'loading' || !binding() || !hasBackend()) return
      const begun = begin(isUpdate)
      try {
        const started = await start()
        if (begun !== generation) {
          // `cancel` had no thread ID while the start was pending, so the late run is stopped
          // here. After disposal it is left running.
          if (started && !isGone) void cancelRun(started.threadId)
          return
        }
        if (!started) return void rest()
        // Only an explicit false ends the update mode. A missing value leaves it as requested.
        if (started.incremental === false) updating.value = false
        run.value = started
        void observe(started)
      } catch (error) {
        if (begun === generation) await fail(classify(toErrorMessage(error)))
      }
    },
    async reconnect() {
      const place = binding()
      if (status.value === 'loading' || !place || !hasBackend()) return
      // The lookup reads the generation without raising it, so a start or cancellation made
      // meanwhile takes precedence over the run that is found.
      const begun = generation
      try {
        const found = await findSemanticGroupingRun(place)
        if (!found || begun !== generation) return
        // Must come before the next two assignments, because it clears both the progress and the
        // run.
        begin(found.update)
        progress.value = reader.readView(found.view)
        run.value = { sessionKey: found.sessionKey, threadId: found.threadId }
        void observe(run.value)
      } catch (error) {
        console.error(`${LOG} looking for a run already in flight failed:`, error)
      }
    },
    async cancel() {
      const begun = ++generation
      // Read before `detach`, which empties `run`.
      const threadId = run.value?.threadId
      detach()
      if (threadId) void cancelRun(threadId)
      if (updating.value) await loadStored()
      if (begun !== generation) return
      failure.value = null
      rest()
    },
  }
}
