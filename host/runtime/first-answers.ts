import type { ServerResponse } from 'node:http'
import type { ReadyFile } from './types.ts'

const KEPT_MS = 30_000

/**
 * What the page asks for first, read while the browser still starts: the window waits for all of it, and the usual way takes
 * longest when it is gone for the first time.
 */
export class FirstAnswers {
  private readonly files = new Map<string, ReadyFile>()

  async prepare(read: () => Promise<ReadyFile[]>): Promise<void> {
    for (const file of await read()) this.files.set(file.path, file)
    setTimeout(() => this.files.clear(), KEPT_MS).unref()
  }

  /** Answers once; false when somebody else must. `gate` holds back the body alone. */
  async give(
    response: ServerResponse,
    path: string,
    extra: Record<string, string>,
    gate: Promise<void>,
  ): Promise<boolean> {
    const file = this.files.get(path)
    if (!file) return false
    this.files.delete(path)
    response.writeHead(200, { ...file.headers, ...extra })
    response.flushHeaders()
    await gate
    response.end(file.body)
    return true
  }
}
