import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { moveSync, removeSync } from '@system/files.ts'

/**
 * Keeps tokens in a file that only the person can read. By default, these are the tokens of forge accounts. They are in no other
 * record, so that they can't get into copies, logs or exports.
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
      // After any other error, the file may be readable again later. If this continued without the tokens, it would overwrite
      // them all.
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
      return (this.known = {})
    }
    try {
      this.known = JSON.parse(text) as Record<string, string>
    } catch {
      // The damaged file is kept under another name. The person has to sign in again.
      moveSync(this.file, `${this.file}.damaged`)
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
    if (!Object.keys(all).length) removeSync(this.file)
    else {
      const next = `${this.file}.new`
      mkdirSync(dirname(this.file), { recursive: true, mode: 0o700 })
      removeSync(next)
      writeFileSync(next, JSON.stringify(all), { mode: 0o600 })
      moveSync(next, this.file)
    }
    this.known = all
  }
}
