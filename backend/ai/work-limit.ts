/** Time limit for an agent's work. The clock stops while the agent waits for the person. */
export class WorkLimit {
  private timer: NodeJS.Timeout | undefined
  private since = 0

  constructor(
    private leftMs: number,
    private readonly end: () => void,
  ) {
    this.run()
  }
  run(): void {
    if (this.timer) return
    this.since = performance.now()
    this.timer = setTimeout(this.end, this.leftMs).unref()
  }
  pause(): void {
    if (!this.timer) return
    clearTimeout(this.timer)
    this.timer = undefined
    this.leftMs -= performance.now() - this.since
  }
}
