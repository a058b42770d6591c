import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, test } from 'vitest'
import { ownTree, signalStarted } from './process-trees.ts'

test.skipIf(process.platform === 'win32')(
  'processes started by a program are asked to end and then killed, while the program itself continues',
  async () => {
    const deaf = `trap "" TERM; echo ready; while :; do sleep 0.1; done`
    const child = spawn('sh', ['-c', `bash -c '${deaf}'; echo "ended with $?"`], ownTree())
    let said = ''
    child.stdout.on('data', (part: Buffer) => (said += part.toString()))
    await expect.poll(() => said).toBe('ready\n')
    const told = new Map<number, number>()
    await signalStarted(child, 'sh', told)
    await signalStarted(child, 'sh', told)
    expect([told.size, child.exitCode]).toEqual([1, null])
    // The time to end by itself has passed.
    for (const pid of told.keys()) told.set(pid, -Infinity)
    await signalStarted(child, 'sh', told)
    await once(child, 'close')
    expect(said).toBe('ready\nended with 137\n')
  },
)
