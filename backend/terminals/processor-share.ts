import { writeFile } from 'node:fs/promises'

/** The system takes one such change in 100 ms from an ordinary user. */
const STEP_MS = 120
const CALM_MS = 2000
const LOWEST = 19

/** Programs that print much, by process id: when they last did, and how far they stand back. */
const busy = new Map<number, { since: number; nice: number }>()
let timer: NodeJS.Timeout | undefined

/**
 * Linux shares the processor out by sessions: each terminal counts as much as the whole window with everything behind it,
 * and ten that print without end would leave it next to nothing. So as soon as there are two they stand back, as long as
 * they go on. What the processor has left over is still theirs.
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
      // Anything else means that the program has ended, or that this system has no such sessions.
      if ((error as NodeJS.ErrnoException).code === 'EAGAIN') return
    }
    program.nice = nice
    return
  }
  if (busy.size) return
  clearInterval(timer)
  timer = undefined
}
