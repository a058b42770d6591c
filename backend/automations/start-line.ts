import type { AutomationChain } from '@shared/automations/chain.ts'
import type { Automation, AutomationNode } from '@shared/automations/records.ts'

const MAX_RUNNING = 20
const MAX_WAITING = 500
/** How often an automation may start in a minute. If it starts more often, it may be starting itself. */
const MOST_A_MINUTE = 100
const MINUTE = 60_000
/** How long automations may wait before the person is told. When many short ones start at once, all have begun by then. */
const PATIENCE_MS = 10_000

export interface Start {
  automation: Automation
  trigger: AutomationNode
  seeds: Record<string, unknown>
  chain: AutomationChain
}

interface LeftOut {
  start: Start
  reason: string
  count: number
  /** As long as this timer runs, starts that are refused are only counted. */
  timer: NodeJS.Timeout | null
}

/** Automations that were started by a trigger wait here until they can run. */
export class StartLine {
  private readonly waiting: Start[] = []
  private readonly starts = new Map<string, number[]>()
  private readonly restsUntil = new Map<string, number>()
  private readonly leftOut = new Map<string, LeftOut>()
  private telling: NodeJS.Timeout | undefined

  constructor(
    private readonly countRunning: () => number,
    private readonly start: (start: Start) => void,
    /** Refuses to start an automation, which is shown as a run that has failed. */
    private readonly refuse: (start: Start, reason: string) => void,
    /** Tells the person that automations have to wait. Called once until none waits any more. */
    private readonly tellFull: () => void,
  ) {}

  get isFull(): boolean {
    return this.countRunning() >= MAX_RUNNING
  }
  add(start: Start): void {
    const { id } = start.automation
    const now = performance.now()
    const often = `This was started ${MOST_A_MINUTE} times within a minute, perhaps by itself.`
    if (now < (this.restsUntil.get(id) ?? 0)) return this.leaveOut(start, often)
    const recent = (this.starts.get(id) ?? []).filter(at => now - at < MINUTE)
    this.starts.set(id, [...recent, now])
    if (recent.length === MOST_A_MINUTE) {
      this.restsUntil.set(id, now + MINUTE)
      return this.leaveOut(start, often, ' Nothing starts it for the next minute.')
    }
    if (this.waiting.length === MAX_WAITING)
      return this.leaveOut(start, 'Too many automations wait to be run already.')
    this.waiting.push(start)
    this.next()
  }
  isWaiting(automationId: string, triggerNodeId: string): boolean {
    return this.waiting.some(
      ({ automation, trigger }) => automation.id === automationId && trigger.id === triggerNodeId,
    )
  }
  /** Starts automations that wait. Called whenever a run has ended. */
  next(): void {
    while (this.waiting.length && !this.isFull) {
      const start = this.waiting.shift()!
      this.start(start)
      this.sumUp(start.automation.id)
    }
    if (this.waiting.length) this.telling ??= setTimeout(this.tellFull, PATIENCE_MS).unref()
    else {
      clearTimeout(this.telling)
      this.telling = undefined
    }
  }
  private leaveOut(start: Start, reason: string, outlook = ''): void {
    const { id } = start.automation
    const known = this.leftOut.get(id)
    if (known) {
      known.count++
      return
    }
    const left: LeftOut = { start, reason, count: 1, timer: null }
    const end = () => {
      left.timer = null
      this.sumUp(id)
    }
    left.timer = setTimeout(end, MINUTE).unref()
    this.leftOut.set(id, left)
    this.refuse(start, reason + outlook)
  }
  /**
   * Reports how many starts were refused. That happens after the waiting ones have begun, because they would otherwise push the
   * report out of the list of runs.
   */
  private sumUp(id: string): void {
    const left = this.leftOut.get(id)
    if (!left || left.timer || this.waiting.some(({ automation }) => automation.id === id)) return
    this.leftOut.delete(id)
    if (left.count > 1) this.refuse(left.start, `${left.count} starts were left out. ${left.reason}`)
  }
  forget(automationId: string): void {
    const others = this.waiting.filter(({ automation }) => automation.id !== automationId)
    this.waiting.splice(0, Infinity, ...others)
    clearTimeout(this.leftOut.get(automationId)?.timer ?? undefined)
    this.leftOut.delete(automationId)
  }
  close(): void {
    for (const start of this.waiting.splice(0)) this.refuse(start, 'Orvo ended before this could begin.')
    clearTimeout(this.telling)
    for (const { timer } of this.leftOut.values()) clearTimeout(timer ?? undefined)
  }
}
