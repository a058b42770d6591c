/*
 * Turns a monitor's wake into a message to one thread, with the monitor as its author, and does
 * nothing if that thread isn't found.
 */
import type { MonitorWake } from '@shared/ai/monitors.ts'
import type { TurnAuthor } from '@shared/ai/turn-origins.ts'
import type { Threads } from './threads.ts'

const WHAT: Record<MonitorWake['kind'], string> = {
  fired: 'Your monitor fired',
  expired: 'Your monitor expired without an event',
  failed: 'Your monitor failed',
  paused: 'Your monitor woke you too often and was ended',
}

/** Tells the agent of a thread what it asked to be woken for. */
export function wakeThread(threads: Threads, threadId: string, wake: MonitorWake): void {
  const thread = threads.find(threadId)
  if (!thread) return
  // An empty payload adds nothing, so the prompt never ends in a bare "{}". The displayed text
  // leaves out the payload in any case.
  const details =
    wake.payload && Object.keys(wake.payload).length ? `\n\n${JSON.stringify(wake.payload)}` : ''
  const prompt = `${WHAT[wake.kind]}: ${wake.label}${details}`
  const author: TurnAuthor = { kind: 'monitor', label: wake.label, wakes: [wake] }
  thread.send({ prompt, displayText: `${WHAT[wake.kind]}: ${wake.label}`, recordHistory: false }, { author })
}
