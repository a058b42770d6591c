/*
 * Keeps the latest 200 console entries, with long messages cut to 2000 characters and an ellipsis.
 */
import type { ConsoleEntry } from '@shared/browser-views.ts'

const MAX_ENTRIES = 200
const MAX_MESSAGE_LENGTH = 2000

export class ConsoleBuffer {
  private entries: ConsoleEntry[] = []

  push(entry: ConsoleEntry): void {
    const { message } = entry
    const isLong = message.length > MAX_MESSAGE_LENGTH
    this.entries.push(isLong ? { ...entry, message: `${message.slice(0, MAX_MESSAGE_LENGTH)}…` } : entry)
    // Each push adds one entry, so dropping the oldest one is enough to keep the limit.
    if (this.entries.length > MAX_ENTRIES) this.entries.shift()
  }
  read(clear = false): ConsoleEntry[] {
    const all = [...this.entries]
    if (clear) this.entries = []
    return all
  }
}
