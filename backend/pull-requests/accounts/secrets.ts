import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

/**
 * Tokens, of forge accounts where nothing else is said, in a file of their own that only the person can read. They are in no other record, so no
 * copy, log or export of those can hold them.
 */
export class Secrets {
  private readonly file: string
  private known: Record<string, string> | undefined

  constructor(folder: string, name = 'forge-tokens.json') {
    this.file = join(folder, name)
  }
  private read(): Record<string, string> {
    if (this.known) return this.known
    let text: string
    try {
      text = readFileSync(this.file, 'utf8')
    } catch (error) {
      // Any other failure may pass, and writing then would lose all that is there.
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
      return (this.known = {})
    }
    try {
      this.known = JSON.parse(text) as Record<string, string>
    } catch {
      // The person signs in again; what it held is put aside.
      renameSync(this.file, `${this.file}.damaged`)
      this.known = {}
    }
    return this.known
  }
  get(key: string): string | null {
    return this.read()[key] ?? null
  }
  set(key: string, secret: string | null): void {
    const { [key]: _before, ...others } = this.read()
    const all = secret === null ? others : { ...others, [key]: secret }
    if (!Object.keys(all).length) rmSync(this.file, { force: true })
    else {
      const next = `${this.file}.new`
      mkdirSync(dirname(this.file), { recursive: true, mode: 0o700 })
      rmSync(next, { force: true })
      writeFileSync(next, JSON.stringify(all), { mode: 0o600 })
      renameSync(next, this.file)
    }
    this.known = all
  }
}
