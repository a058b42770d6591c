import type { Reply } from '@shared/backend-frames.ts'
import type { Client } from '../clients.ts'

/** How many answers are kept. A device asks only for its latest ones, right after it has connected again. */
const MAX_KEPT = 50

/**
 * Keeps the answers to a device's requests. If its connection breaks before an answer arrives, the device asks for that answer
 * again.
 */
export class KeptAnswers {
  private readonly answers = new Map<string, Promise<Reply>>()

  keep(from: Client, receipt: string, answer: Promise<Reply>): void {
    this.answers.set(`${from.device} ${receipt}`, answer)
    if (this.answers.size > MAX_KEPT) this.answers.delete(this.answers.keys().next().value!)
  }
  /** Returns the answer to an earlier request, even if it is still being prepared. */
  find(from: Client, receipt: string): Promise<Reply> | undefined {
    return this.answers.get(`${from.device} ${receipt}`)
  }
}
