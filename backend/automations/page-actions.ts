import { randomUUID } from 'node:crypto'
import type { AutomationChain } from '@shared/automations/chain.ts'
import type { AutomationActionRequest } from '@shared/contract/automations.ts'
import type { Backend } from '../service.ts'
import { longest } from '../chains.ts'

const ANSWER_MS = 60_000

interface Waiting {
  chain: AutomationChain
  resolve: (result: unknown) => void
  reject: (error: Error) => void
}
/** Asks the page to do something for an automation, such as opening a terminal. */
export class PageActions {
  private readonly waiting = new Map<string, Waiting>()
  /** The threads whose agents have the page carry out a tool now, by the call's id. */
  private readonly callers = new Map<string, string>()

  constructor(
    private readonly backend: Backend,
    private readonly chainOf: (threadId: string) => AutomationChain | undefined,
  ) {
    backend.onEvent('ai-session:event', ({ event }) => {
      if (event.kind === 'client-tool-call') this.callers.set(event.requestId, event.threadId)
      else if (event.kind === 'client-tool-ended') this.callers.delete(event.requestId)
    })
  }

  /**
   * The chain of the automation or agent for which the page does something now. What the page starts meanwhile belongs to it.
   * Undefined if only the person uses the page.
   */
  get chain(): AutomationChain | undefined {
    const chains = [...this.waiting.values()].map(({ chain }) => chain)
    return longest([...chains, ...[...this.callers.values()].map(this.chainOf)])
  }
  async ask(
    chain: AutomationChain,
    kind: AutomationActionRequest['kind'],
    payload: Record<string, unknown>,
  ): Promise<unknown> {
    const actionId = randomUUID()
    let timer: NodeJS.Timeout | undefined
    try {
      return await new Promise((resolve, reject) => {
        this.waiting.set(actionId, { chain, resolve, reject })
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
