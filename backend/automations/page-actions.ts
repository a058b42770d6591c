import { randomUUID } from 'node:crypto'
import type { AutomationActionRequest } from '@shared/contract/automations.ts'
import type { Backend } from '../service.ts'

const ANSWER_MS = 60_000

interface Waiting {
  resolve: (result: unknown) => void
  reject: (error: Error) => void
}
/** Asks the page to do something for an automation, such as opening a terminal. */
export class PageActions {
  private readonly waiting = new Map<string, Waiting>()

  constructor(private readonly backend: Backend) {}

  async ask(kind: AutomationActionRequest['kind'], payload: Record<string, unknown>): Promise<unknown> {
    const actionId = randomUUID()
    let timer: NodeJS.Timeout | undefined
    try {
      return await new Promise((resolve, reject) => {
        this.waiting.set(actionId, { resolve, reject })
        timer = setTimeout(() => reject(new Error('The window gave no answer.')), ANSWER_MS)
        this.backend.emit('automation:action:request', { actionId, kind, payload })
      })
    } finally {
      clearTimeout(timer)
      this.waiting.delete(actionId)
    }
  }
  complete(actionId: string, result: unknown, error: string | undefined): void {
    const waiting = this.waiting.get(actionId)
    if (error === undefined) waiting?.resolve(result ?? null)
    else waiting?.reject(new Error(error))
  }
}
