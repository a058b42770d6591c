import { writeFile } from 'node:fs/promises'

/** Linux accepts one change of this value in 100 ms from an ordinary user. */
const STEP_MS = 120
const CALM_MS = 2000
const LOWEST = 19

/** Programs that print much, by process ID: when they last did, and the nice value of their session. */
const busy = new Map<number, { since: number; nice: number }>()
let timer: NodeJS.Timeout | undefined

/**
 * Linux divides processor time among sessions: each terminal gets as much as the whole app. Ten terminals that print without
 * end would leave almost nothing for the app. So if there are two or more, their nice value is raised until they print less.
 * They still get all the time that nothing else needs.
 */
export function noteBusyPrinting(pid: number): void {
  if (process.platform !== 'linux') return
  busy.set(pid, { nice: busy.get(pid)?.nice ?? 0, since: performance.now() })
  timer ??= setInterval(() => void adjustNext(), STEP_MS).unref()
}

async function adjustNext(): Promise<void> {
  const now = performance.now()
  const isCalm = (since: number) => now - since > CALM_MS
  const count = [...busy.values()].filter(({ since }) => !isCalm(since)).length
  for (const [pid, program] of busy) {
    const nice = isCalm(program.since) ? 0 : count > 1 ? LOWEST : 0
    if (nice === program.nice) {
      if (isCalm(program.since)) busy.delete(pid)
      continue
    }
    try {
      await writeFile(`/proc/${pid}/autogroup`, String(nice))
    } catch (error) {
      // EAGAIN: the last change was too recent. Other errors: the program has ended, or the system has no such groups.
      if ((error as NodeJS.ErrnoException).code === 'EAGAIN') return
    }
    program.nice = nice
    return
  }
  if (busy.size) return
  clearInterval(timer)
  timer = undefined
}
