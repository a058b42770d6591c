import { execFile } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { promisify } from 'node:util'

/** Whether a shell itself has the terminal, and nothing that it has started. */
export async function isShellInFront(pid: number): Promise<boolean> {
  try {
    if (process.platform === 'linux') {
      const text = await readFile(`/proc/${pid}/stat`, 'latin1')
      // The name before may hold anything, blanks and brackets included.
      const fields = text.slice(text.lastIndexOf(')') + 2).split(' ')
      return fields[2] === fields[5]
    }
    const { stdout } = await promisify(execFile)('ps', ['-o', 'pgid=,tpgid=', '-p', `${pid}`])
    const [own, front] = stdout.trim().split(/\s+/)
    return own === front
  } catch {
    return false
  }
}
