/*
 * Measures command times, memory and idle load of twenty extensions run by the backend. Copies of
 * a sample extension are imported and approved, then their command is run through `greet`. The
 * process that runs them is found by comparing the backend's children before and after, so the
 * order of the steps matters.
 */
import { cpSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { childrenOf, pause, readProcess } from '../measured-app.mjs'
import { root } from '../root.mjs'
import { startBackend } from './ai-threads.mjs'

export const title = 'Extensions'

const COUNT = 20
const REST_MS = 5000
/**
 * Values under 10 keep one decimal: 4.26 becomes `4.3 ms`, 12.6 becomes `13 ms`.
 */
const ms = value => `${value.toFixed(value < 10 ? 1 : 0)} ms`

/** Processor time of a process, in milliseconds. */
function busyTime(pid) {
  // Splits after the process name, which may contain spaces. The two fields count hundredths of a
  // second, so 7 becomes 70 ms.
  const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')[1].split(' ')
  return (Number(fields[11]) + Number(fields[12])) * 10
}

export async function measure() {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
  const backend = startBackend(join(folder, 'data'), { HOME: folder })
  try {
    await backend.invoke('save_settings', { settings: { extensionsEnabled: true } })
    await backend.invoke('extensions_state', null)
    const program = childrenOf(process.pid).at(-1)
    // Must be read before the first import, since the runner is later recognised as the child that
    // is not in this set.
    const before = new Set(childrenOf(program))
    const ids = []
    for (let n = 0; n < COUNT; n++) {
      const path = join(folder, `e${n}`)
      cpSync(join(root, 'tests', 'extensions', 'hello'), path, { recursive: true })
      const manifest = join(path, 'package.json')
      // Gives each copy a name of its own, such as `hello-3`.
      writeFileSync(manifest, readFileSync(manifest, 'utf8').replace('"hello"', `"hello-${n}"`))
      const { pendingId, review } = await backend.invoke('extensions_import', { path })
      // Approval hands back the digest from the import's review. The pending id then serves as the
      // installation id in `greet`.
      await backend.invoke('extensions_approve', { pendingId, reviewDigest: review.reviewDigest })
      ids.push(pendingId)
    }
    const greet = async installationId => {
      const asked = performance.now()
      await backend.invoke('extensions_run_command', { installationId, commandId: 'greet' })
      return performance.now() - asked
    }
    const first = await greet(ids[0])
    // Lets each extension work once before the timed calls, which go round all twenty, five times
    // each.
    for (const id of ids) await greet(id)
    const later = []
    for (let n = 0; n < 100; n++) later.push(await greet(ids[n % COUNT]).catch(() => NaN))
    const runner = childrenOf(program).find(pid => !before.has(pid))
    // Read after the last command, so that the difference covers only the rest.
    const busy = busyTime(runner)
    await pause(REST_MS)
    return [
      ['a command of an extension, the first of all', ms(first)],
      ['a command later, middle', ms(later.toSorted((a, b) => a - b)[50])],
      [
        `memory of ${COUNT} that have just worked (aim: 100 MB)`,
        `${readProcess(runner).memory.toFixed(0)} MB`,
      ],
      [`their processor time in ${REST_MS / 1000} s of rest (aim: 0)`, ms(busyTime(runner) - busy)],
    ]
  } finally {
    await backend.end()
    rmSync(folder, { recursive: true, force: true })
  }
}
