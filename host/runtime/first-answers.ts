import type { ServerResponse } from 'node:http'
import type { ReadyFile } from './types.ts'

const KEPT_MS = 30_000

/**
 * What the page asks for first, read while the browser still starts: the window waits for all of it, and the usual way takes
 * longest when it is gone for the first time.
 */
export class FirstAnswers {
  private readonly files = new Map<string, ReadyFile>()

  constructor(private readonly readAsset: (path: string) => Promise<ReadyFile | null>) {}

  async prepare(read: () => Promise<ReadyFile[]>): Promise<void> {
    for (const file of await read()) this.files.set(file.path, file)
    setTimeout(() => this.files.clear(), KEPT_MS).unref()
  }

  /** Answers with a file that was read ahead, or with one below `/assets/`; false for all else. `gate` holds back the body alone. */
  async give(
    response: ServerResponse,
    path: string,
    extra: Record<string, string>,
    gate: Promise<void> | null,
  ): Promise<boolean> {
    // The page loads 200 scripts more once it stands: as streams of `app` they took the host longer than its whole start.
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
