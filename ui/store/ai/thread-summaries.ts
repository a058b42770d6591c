/** Short records of all AI threads. */
export interface AiThreadSummaryStore {
  loadAiThreadSummaries(): Promise<void>
}

export function createAiThreadSummaryStore(): AiThreadSummaryStore {
  return {
    async loadAiThreadSummaries() {},
  }
}
