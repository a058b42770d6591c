import { createHash, randomUUID } from 'node:crypto'
import { readdir, readFile } from 'node:fs/promises'

/** Every process that an agent starts inherits it, also one that leaves the agent's process group. */
const MARK = 'ORVO_AGENT_RUN'
const profile = createHash('sha256')
  .update(process.env.ORVO_DATA ?? '')
  .digest('hex')
  .slice(0, 16)
const ours = `${profile}.${randomUUID()}`

export interface RunMark {
  env: Record<string, string>
  value: string
}
export function createRunMark(): RunMark {
  const value = `${ours}.${randomUUID()}`
  return { env: { [MARK]: value }, value }
}

/** Ends what bears a fitting mark; only Linux lets us see it. */
async function endMarked(fits: (value: string) => boolean): Promise<void> {
  if (process.platform !== 'linux') return
  const names = await readdir('/proc').catch(() => [])
  for (const name of names) {
    if (!/^\d+$/.test(name) || Number(name) === process.pid) continue
    const environment = await readFile(`/proc/${name}/environ`, 'latin1').catch(() => '')
    const value = environment.split('\0').find(entry => entry.startsWith(`${MARK}=`))
    if (!value || !fits(value.slice(MARK.length + 1))) continue
    try {
      process.kill(Number(name), 'SIGKILL')
    } catch {
      // It has ended already.
    }
  }
}
export const endRun = ({ value }: RunMark): Promise<void> => endMarked(found => found === value)
/** Agents of an earlier backend that was killed, and what they started. */
export const endLeftOvers = (): Promise<void> =>
  endMarked(found => found.startsWith(`${profile}.`) && !found.startsWith(ours))
