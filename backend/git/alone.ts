import { findRepository } from './repository.ts'

const last = new Map<string, Promise<unknown>>()

/** Two changes of one repository would find its index locked, or undo each other. */
export async function runAlone<T>(cwd: string, change: () => Promise<T>): Promise<T> {
  const key = (await findRepository(cwd))?.commonDir ?? cwd
  const before = last.get(key) ?? Promise.resolve()
  const run = before.then(change, change)
  last.set(key, run)
  const forget = () => last.get(key) === run && last.delete(key)
  run.then(forget, forget)
  return await run
}
