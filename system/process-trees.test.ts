/*
 * Starts real shells with the options from `ownTree` and judges by their output and exit codes how
 * their processes are ended and read.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, test } from 'vitest'
import { ownTree, signalStarted, signalTree, whenRead } from './process-trees.ts'

test.skipIf(process.platform === 'win32')(
  'processes started by a program are asked to end and then killed, while the program itself continues',
  async () => {
    // `ready` is printed after the trap is set, so `bash` surely ignores SIGTERM by then and only
    // SIGKILL ends it: the 137 expected below is 128 plus 9.
    const deaf = `trap "" TERM; echo ready; while :; do sleep 0.1; done`
    const child = spawn('sh', ['-c', `bash -c '${deaf}'; echo "ended with $?"`], ownTree())
    let said = ''
    child.stdout.on('data', (part: Buffer) => (said += part.toString()))
    await expect.poll(() => said).toBe('ready\n')
    const told = new Map<number, number>()
    signalStarted(child, 'sh', told)
    signalStarted(child, 'sh', told)
    expect([told.size, child.exitCode]).toEqual([1, null])
    // The time to end by itself has passed.
    for (const pid of told.keys()) told.set(pid, -Infinity)
    signalStarted(child, 'sh', told)
    await once(child, 'close')
    expect(said).toBe('ready\nended with 137\n')
  },
)

test.skipIf(process.platform === 'win32')(
  'all that a program wrote is read at its end, even if it leaves a server behind and this process is busy',
  async () => {
    const busy = setInterval(() => {
      for (const end = performance.now() + 20; performance.now() < end;);
    }, 1)
    const sizes = Array.from({ length: 40 }, async (_, at) => {
      // `sleep` inherits the output and holds it open after `sh` has ended, so waiting for the
      // stream to close would take a minute.
      const child = spawn('sh', ['-c', `sleep 60 & head -c ${at * 50_000} /dev/zero`], ownTree())
      let size = 0
      child.stdout.on('data', (part: Buffer) => (size += part.length))
      // The elements are evaluated in order, so `size` is read only after the wait.
      expect([await whenRead(child), size]).toEqual([0, at * 50_000])
      signalTree(child, 'SIGKILL')
    })
    await Promise.all(sizes)
    clearInterval(busy)
  },
)
