import { computed, type ComputedRef, ref } from 'vue'
import { SETTINGS_SAVE_STALL_MS } from '@/settings/settings-snapshots.ts'

/** Saves the settings. `isCurrent` returns false once the queue was reset: the result must then be ignored. */
export type SaveJob = (isCurrent: () => boolean) => Promise<void>

export interface SettingsSaveQueue<T> {
  /** Adds a save to the queue. The promise settles when the save has ended or takes too long. */
  enqueue: (job: SaveJob, payload: T, coalesce?: boolean) => Promise<void>
  /** Drops the saves that haven't started. Their promises are resolved. */
  reset: () => void
  pending: ComputedRef<boolean>
  stalled: ComputedRef<boolean>
}

interface Save<T> {
  payload: T
  done: Promise<void>
  stalled: boolean
}
/** Saves that run one after another. If the line is closed, those that haven't started are dropped. */
interface Line {
  tail: Promise<void>
  closed: boolean
}
const openLine = (): Line => ({ tail: Promise.resolve(), closed: false })

function openEpoch(): { released: Promise<void>; release: () => void } {
  let release = () => {}
  const released = new Promise<void>(resolve => (release = resolve))
  return { released, release }
}

export function createSettingsSaveQueue<T>(areEqual: (a: T, b: T) => boolean): SettingsSaveQueue<T> {
  const pending = ref(0)
  const stalled = ref(0)
  let newest: Save<T> | null = null
  let line = openLine()
  let epoch = openEpoch()

  function add(job: SaveJob, payload: T): Save<T> {
    // If a save hangs, a new line is opened instead of waiting for it. The new save includes its changes.
    if (stalled.value > 0) {
      line.closed = true
      line = openLine()
    }
    const [ownLine, ownEpoch] = [line, epoch]
    const isCurrent = () => epoch === ownEpoch
    const save: Save<T> = { payload, stalled: false, done: Promise.resolve() }
    pending.value++
    save.done = ownLine.tail
      .then(() => (ownLine.closed ? undefined : job(isCurrent)))
      .finally(() => {
        if (!isCurrent()) return
        pending.value--
        if (save.stalled) stalled.value--
        if (newest === save) newest = null
      })
    ownLine.tail = save.done.catch(() => {})
    newest = save
    return save
  }

  async function waitFor(save: Save<T>): Promise<void> {
    let timer: ReturnType<typeof setTimeout> | undefined
    const late = new Promise<void>(resolve => {
      timer = setTimeout(() => {
        if (!save.stalled) stalled.value++
        save.stalled = true
        resolve()
      }, SETTINGS_SAVE_STALL_MS)
    })
    try {
      await Promise.race([save.done, late, epoch.released])
    } finally {
      clearTimeout(timer)
    }
  }

  return {
    enqueue(job, payload, coalesce = true) {
      const joins = coalesce && newest && !newest.stalled && areEqual(newest.payload, payload)
      return waitFor(joins ? newest! : add(job, payload))
    },
    reset() {
      line.closed = true
      line = openLine()
      epoch.release()
      epoch = openEpoch()
      newest = null
      pending.value = stalled.value = 0
    },
    pending: computed(() => pending.value > 0),
    stalled: computed(() => stalled.value > 0),
  }
}
