import type { DiskPreflight } from '@shared/contract/disk-space.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { computed, type ComputedRef, effectScope, shallowRef, toRaw, watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { withTimeLimit } from '@/model/app/time-limit.ts'
import { invokeBackend, isRemoteControlClient } from '@/platform/backend-bridge.ts'

const PREFLIGHT_MS = 15_000
/** The backend's error begins with this text if the disk has no space for a worktree. */
const HARD_REFUSAL = 'disk-space-hard:'

export interface WorktreeSpaceDecision {
  proceed: boolean
  allowLowDisk: boolean
  cleanFirst: boolean
  useSharedTarget: boolean
}
export const plainDecision = (proceed: boolean): WorktreeSpaceDecision => ({
  proceed,
  allowLowDisk: false,
  cleanFirst: false,
  useSharedTarget: false,
})

export interface WorktreeSpaceWarning {
  projectId: string
  title: string
  preflight: DiskPreflight
}
type Preflight = (projectId: string) => Promise<DiskPreflight>

export interface WorktreeSpaceCheck {
  pending: ComputedRef<WorktreeSpaceWarning | null>
  confirmWorktreeSpace: (
    projectId: string,
    title?: string,
    /** Shows the dialog even if there is enough space. */
    force?: boolean,
  ) => Promise<WorktreeSpaceDecision>
  respond: (decision: WorktreeSpaceDecision) => void
  cancelAll: () => void
}

const isOffered = ({ settings }: AppState) => settings.diskSpaceUi && !isRemoteControlClient()

function createWorktreeSpaceCheck(state: AppState, readPreflight: Preflight): WorktreeSpaceCheck {
  const queue = shallowRef<
    readonly { warning: WorktreeSpaceWarning; answer: (decision: WorktreeSpaceDecision) => void }[]
  >([])
  let generation = 0
  const isEnabled = () => state.ready && isOffered(state)

  function cancelAll(): void {
    generation++
    const asked = queue.value
    queue.value = []
    for (const { answer } of asked) answer(plainDecision(false))
  }
  watch(isEnabled, cancelAll, { flush: 'sync' })

  return {
    pending: computed(() => queue.value[0]?.warning ?? null),
    async confirmWorktreeSpace(projectId, title = 'Start in a new worktree?', force = false) {
      if (!isEnabled()) return plainDecision(true)
      const before = generation
      const isCurrent = () => isEnabled() && generation === before
      const preflight = await withTimeLimit(
        readPreflight(projectId),
        PREFLIGHT_MS,
        'Timed out checking disk space.',
      )
      if (!isCurrent()) return plainDecision(false)
      if (!force && !preflight.belowWarn && preflight.tier !== 'hard') return plainDecision(true)
      const decision = await new Promise<WorktreeSpaceDecision>(answer => {
        queue.value = [...queue.value, { warning: { projectId, title, preflight }, answer }]
      })
      return isCurrent() ? decision : plainDecision(false)
    },
    respond(decision) {
      const [asked, ...others] = queue.value
      if (!asked) return
      queue.value = others
      const { cleanFirst, proceed } = decision
      const allowLowDisk =
        decision.allowLowDisk && proceed && !cleanFirst && asked.warning.preflight.tier === 'hard'
      asked.answer(isEnabled() ? { ...decision, allowLowDisk } : plainDecision(false))
    },
    cancelAll,
  }
}

const checks = new WeakMap<object, WorktreeSpaceCheck>()
const preflights = new WeakMap<object, Preflight>()
/**
 * Sets the function that reads the free space. It comes from the store for disk space, which knows whether this device may do
 * that.
 */
export function registerWorktreePreflight(state: AppState, readPreflight: Preflight): void {
  preflights.set(toRaw(state), readPreflight)
}
export function worktreeSpaceCheckFor(
  state: AppState,
  readPreflight: Preflight = projectId => invokeBackend('get_disk_preflight', { projectId }),
): WorktreeSpaceCheck {
  const owner = toRaw(state)
  const known = checks.get(owner)
  if (known) return known
  const read: Preflight = projectId => (preflights.get(owner) ?? readPreflight)(projectId)
  // A detached scope, so that the check isn't disposed with the component that first used it.
  const check = effectScope(true).run(() => createWorktreeSpaceCheck(state, read))!
  checks.set(owner, check)
  return check
}

/** Error message of a cancelled creation. Callers don't show it, because the person has cancelled. */
export const WORKTREE_CANCELLED = 'Worktree creation cancelled'
export const isHardDiskRefusal = (error: unknown): boolean => toErrorMessage(error).includes(HARD_REFUSAL)

/**
 * Calls `create` once there is enough disk space or the person accepted the warning. If the backend still refuses, because the
 * disk filled up meanwhile, the person is asked once more.
 */
export async function runWithWorktreeSpaceCheck<Reply>(
  state: AppState,
  projectId: string,
  create: (allowance: { allowLowDisk?: true }) => Promise<Reply>,
  { force = false, title }: { force?: boolean; title?: string } = {},
): Promise<Reply> {
  let isLowAccepted = false
  async function attempt(asks: boolean): Promise<Reply> {
    const { allowLowDisk, proceed } = await worktreeSpaceCheckFor(state).confirmWorktreeSpace(
      projectId,
      title,
      asks,
    )
    if (!proceed) throw new Error(WORKTREE_CANCELLED)
    isLowAccepted = allowLowDisk
    return create(allowLowDisk ? { allowLowDisk: true } : {})
  }
  try {
    return await attempt(force).catch((error: unknown) => {
      if (!isHardDiskRefusal(error) || isLowAccepted || !isOffered(state)) throw error
      return attempt(true)
    })
  } catch (error) {
    // The beginning of the error only tells the program what has failed. It is removed from the message that the person reads.
    throw isHardDiskRefusal(error)
      ? new Error(toErrorMessage(error).replace(HARD_REFUSAL, ''), { cause: error })
      : error
  }
}
