import type { Reply } from '@shared/backend-frames.ts'
import type { Client } from '../clients.ts'

/** A device asks for the latest of them alone, right after it lost its way. */
const MAX_KEPT = 50

/** Answers that may not have reached the device that waits for them. */
export class KeptAnswers {
  private readonly answers = new Map<string, Promise<Reply>>()

  keep(from: Client, receipt: string, answer: Promise<Reply>): void {
    this.answers.set(`${from.device} ${receipt}`, answer)
    if (this.answers.size > MAX_KEPT) this.answers.delete(this.answers.keys().next().value!)
  }
  /** Also of what still goes on. */
  find(from: Client, receipt: string): Promise<Reply> | undefined {
    return this.answers.get(`${from.device} ${receipt}`)
  }
}
