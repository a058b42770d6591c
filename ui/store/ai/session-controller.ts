/** The live AI sessions. */
export interface AiSessionController {
  loadAiSessionViews(): Promise<void>
  loadActiveAiPromptStates(): Promise<void>
  recoverBackendSessionsAfterRestart(): Promise<void>
  markBackendSessionsLost(message: string): void
  clearAiSessionBadge(threadId: string): void
  handleAiSessionEvent(payload: unknown): void
}

/**
 * No method here does anything: the three async ones resolve at once, and the others ignore their
 * arguments. No state is held, so calls can be repeated and come in any order.
 */
export function createAiSessionController(): AiSessionController {
  return {
    async loadAiSessionViews() {},
    async loadActiveAiPromptStates() {},
    async recoverBackendSessionsAfterRestart() {},
    markBackendSessionsLost() {},
    clearAiSessionBadge() {},
    handleAiSessionEvent() {},
  }
}
