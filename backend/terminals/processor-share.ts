import { writeFile } from 'node:fs/promises'

/** Time between two changes of a priority, because Linux accepts only one in 100 ms from an ordinary user. */
const STEP_MS = 120
const CALM_MS = 2000
const LOWEST = 19

/**
 * Terminals whose programs print much, by process id. Each with the time of its last output and its current priority (nice
 * value).
 */
const busy = new Map<number, { since: number; nice: number }>()
let timer: NodeJS.Timeout | undefined

/**
 * Lowers the priority of terminals that print without end. Linux divides processor time equally among sessions, so each terminal
 * gets as much as the whole app, and ten busy ones would leave almost nothing for it. If there are two or more, their nice value
 * is raised until they print less. They still get all the time that nothing else needs.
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
      // The error EAGAIN means that the last change was too recent, so it is tried again later. With any other error, the program
      // has ended, or the system doesn't support such priorities.
      if ((error as NodeJS.ErrnoException).code === 'EAGAIN') return
    }
    program.nice = nice
    return
  }
  if (busy.size) return
  clearInterval(timer)
  timer = undefined
}
