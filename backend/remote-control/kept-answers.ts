import type { Reply } from '@shared/backend-frames.ts'
import type { Client } from '../clients.ts'

/** A device asks only for its latest answers, right after it has reconnected. */
const MAX_KEPT = 50

/** Answers that a device may not have received because it lost its connection. */
export class KeptAnswers {
  private readonly answers = new Map<string, Promise<Reply>>()

  keep(from: Client, receipt: string, answer: Promise<Reply>): void {
    this.answers.set(`${from.device} ${receipt}`, answer)
    if (this.answers.size > MAX_KEPT) this.answers.delete(this.answers.keys().next().value!)
  }
  /** Also finds answers that are still being prepared. */
  find(from: Client, receipt: string): Promise<Reply> | undefined {
    return this.answers.get(`${from.device} ${receipt}`)
  }
}
