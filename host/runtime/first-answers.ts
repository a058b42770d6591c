import type { ServerResponse } from 'node:http'
import type { ReadyFile } from './types.ts'

const KEPT_MS = 30_000

/**
 * Files that the page requests first, read while the browser starts. The window waits for all of them, and the normal way of
 * serving is slowest at its first use.
 */
export class FirstAnswers {
  private readonly files = new Map<string, ReadyFile>()

  constructor(private readonly readAsset: (path: string) => Promise<ReadyFile | null>) {}

  async prepare(read: () => Promise<ReadyFile[]>): Promise<void> {
    for (const file of await read()) this.files.set(file.path, file)
    setTimeout(() => this.files.clear(), KEPT_MS).unref()
  }

  /** Serves a preloaded file or one below `/assets/`; false for others. `gate` delays only the body. */
  async give(
    response: ServerResponse,
    path: string,
    extra: Record<string, string>,
    gate: Promise<void> | null,
  ): Promise<boolean> {
    // The page loads 200 more scripts later. Streaming them would take longer than the host's whole start.
    const file = this.files.get(path) ?? (path.startsWith('/assets/') ? await this.readAsset(path) : null)
    if (!file) return false
    this.files.delete(path)
    response.writeHead(200, { ...file.headers, ...extra })
    if (gate) {
      response.flushHeaders()
      await gate
    }
    response.end(file.body)
    return true
  }
}
