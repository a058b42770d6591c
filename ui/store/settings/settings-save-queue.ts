import { computed, type ComputedRef, ref } from 'vue'
import { SETTINGS_SAVE_STALL_MS } from '@/settings/settings-snapshots.ts'

/** `isCurrent` returns false after a `reset` of the queue. */
export type SaveJob = (isCurrent: () => boolean) => Promise<void>

export interface SettingsSaveQueue<T> {
  /** Settles when the save has ended or counts as stalled. */
  enqueue: (job: SaveJob, payload: T, coalesce?: boolean) => Promise<void>
  /** Drops the waiting saves and resolves the promises of their callers. */
  reset: () => void
  pending: ComputedRef<boolean>
  stalled: ComputedRef<boolean>
}

interface Save<T> {
  payload: T
  done: Promise<void>
  stalled: boolean
}
/** Saves that run one after the other. Closing the line drops those that haven't started. */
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
    // Don't wait for a stalled save: the new one includes its changes.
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
