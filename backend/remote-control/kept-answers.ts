import type { Client } from '../clients.ts'

export type Answer = { result: unknown } | { error: string }

/** A device asks for the latest of them alone, right after it lost its way. */
const MAX_KEPT = 50

/** Answers that may not have reached the device that waits for them. */
export class KeptAnswers {
  private readonly answers = new Map<string, Promise<Answer>>()

  keep(from: Client, receipt: string, answer: Promise<Answer>): void {
    this.answers.set(`${from.device} ${receipt}`, answer)
    if (this.answers.size > MAX_KEPT) this.answers.delete(this.answers.keys().next().value!)
  }
  /** Also of what still goes on. */
  find(from: Client, receipt: string): Promise<Answer> | undefined {
    return this.answers.get(`${from.device} ${receipt}`)
  }
}
