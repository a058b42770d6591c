/*
 * Runs a throwaway script through `spawnSidecarProcess` and checks, from a file the script writes,
 * which executable ran it and which search path it received.
 */
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { spawnSidecarProcess } from './sidecar-process.ts'

test('a backend starts without Node.js in the search path', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-start-'))
  const [program, result] = [join(folder, 'backend'), join(folder, 'result')]
  const script = `require('fs').writeFileSync(${JSON.stringify(result)}, process.execPath + '\\n' + process.env.PATH)`
  // The first line must end in `node`, or the file would be spawned directly instead of with
  // `process.execPath`.
  writeFileSync(program, `#!/usr/bin/env node\n${script}`, { mode: 0o755 })
  vi.stubEnv('PATH', '/nowhere')
  try {
    // The script writes synchronously, so its result is complete on exit.
    await once(spawnSidecarProcess(program, [], folder), 'exit')
    const { execPath } = process
    expect(readFileSync(result, 'utf8')).toBe(
      [execPath, `/nowhere${delimiter}${dirname(execPath)}`].join('\n'),
    )
  } finally {
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true, force: true })
  }
})
