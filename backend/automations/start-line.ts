import type { Automation, AutomationNode } from '@shared/automations/records.ts'

const MAX_RUNNING = 20
const MAX_WAITING = 500
/** One that starts itself would do so for ever. */
const MOST_A_MINUTE = 100
const MINUTE = 60_000

export interface Start {
  automation: Automation
  trigger: AutomationNode
  /** What the trigger tells the nodes. */
  seeds: Record<string, unknown>
}

/** What triggers have started waits here until there is room for it. */
export class StartLine {
  private readonly waiting: Start[] = []
  private readonly starts = new Map<string, number[]>()
  private readonly restsUntil = new Map<string, number>()

  constructor(
    private readonly countRunning: () => number,
    private readonly start: (start: Start) => void,
    /** Says in a run's place why there is none. */
    private readonly refuse: (start: Start, reason: string) => void,
  ) {}

  get isFull(): boolean {
    return this.countRunning() >= MAX_RUNNING
  }
  add(start: Start): void {
    const { id } = start.automation
    const now = performance.now()
    if (now < (this.restsUntil.get(id) ?? 0)) return
    const recent = (this.starts.get(id) ?? []).filter(at => now - at < MINUTE)
    this.starts.set(id, [...recent, now])
    if (recent.length === MOST_A_MINUTE) {
      this.restsUntil.set(id, now + MINUTE)
      const often = `This was started ${MOST_A_MINUTE} times within a minute, perhaps by itself.`
      return this.refuse(start, `${often} Nothing starts it for the next minute.`)
    }
    if (this.waiting.length === MAX_WAITING)
      return this.refuse(start, 'Too many automations wait to be run already.')
    this.waiting.push(start)
    this.next()
  }
  /** Called whenever a run has ended. */
  next(): void {
    while (this.waiting.length && !this.isFull) this.start(this.waiting.shift()!)
  }
  forget(automationId: string): void {
    const others = this.waiting.filter(({ automation }) => automation.id !== automationId)
    this.waiting.splice(0, Infinity, ...others)
  }
  close(): void {
    this.waiting.length = 0
  }
}
