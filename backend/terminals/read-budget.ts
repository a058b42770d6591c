import type { PseudoTerminal } from './pseudo-terminal.ts'
import { noteBusyPrinting } from './processor-share.ts'

const READ_BUDGET = 1024 * 1024
/** Cost of reading any output, however short, in bytes. Added to the output's length. */
const READ_EFFORT = 2048
const BUSY_PRINTING = 64 * 1024
const REST_MS = 4
/** Longest pause for a program that prints much. During a longer one, output could be lost that comes at the program's end. */
const MAX_REST_MS = 100
/**
 * Number of terminals that are paused because they print much. They share one READ_BUDGET, so that all together print no more
 * than one would alone.
 */
let pausedTerminals = 0

/** Pauses a program that prints without end regularly, so that the backend can answer other requests. */
export class ReadBudget {
  private left = READ_BUDGET
  /** Number of bytes since the program was last reported as printing much. */
  private printed = 0
  private isResting = false

  /** `isBehind` tells if the output isn't drawn yet. The program waits for that, as it does in any terminal. */
  constructor(private readonly isBehind: () => boolean) {}

  /** Notes that output of the program was read. */
  spend(pty: PseudoTerminal, length: number): void {
    const effort = length + READ_EFFORT
    this.printed += effort
    if (this.printed > BUSY_PRINTING) {
      this.printed = 0
      noteBusyPrinting(pty.pid)
    }
    this.left -= effort
    if (this.left > 0 || this.isResting) return
    const latest = performance.now() + MAX_REST_MS
    const goOn = () => {
      if (this.isBehind() && performance.now() < latest) return setTimeout(goOn, REST_MS)
      this.isResting = false
      this.left = READ_BUDGET / pausedTerminals--
      pty.resume()
    }
    this.isResting = true
    pty.pause()
    setTimeout(goOn, REST_MS * pausedTerminals++)
  }
}
