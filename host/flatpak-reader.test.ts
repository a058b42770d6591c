/*
 * Runs the real shell script of the reader on temporary files, with a small program in place of
 * `flatpak-spawn`. The tests cover complete reads, paths that give no stream, and reading on after
 * the idle timer has ended the process.
 */
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { fetchHostAsset } from './flatpak-reader.ts'

let folder: string
let file: string
let program: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-reader-'))
  file = join(folder, 'a file')
  program = join(folder, 'outside')
  // Simulates the command that runs programs outside the sandbox.
  writeFileSync(program, '#!/bin/sh\nshift 3\nexec "$@"\n')
  chmodSync(program, 0o700)
})
afterEach(() => rmSync(folder, { recursive: true }))

const readAll = async (stream: ReadableStream<Uint8Array> | null) =>
  stream && Buffer.from(await new Response(stream).arrayBuffer())

describe.skipIf(process.platform !== 'linux')('a file outside the sandbox', () => {
  // An empty file yields just the version line, 5 bytes may arrive together with that line, and
  // 3,000,000 need many chunks.
  it.each([0, 5, 3_000_000])('is read with all of its %i bytes', async size => {
    const bytes = Buffer.alloc(size, 'line\n')
    writeFileSync(file, bytes)
    expect((await readAll(await fetchHostAsset(file, { program })))?.equals(bytes)).toBe(true)
  })

  it("is null if it isn't a regular file", async () => {
    mkdirSync(join(folder, 'inner'))
    // The folder and the missing file are refused by the script, the relative path and the one
    // with a null character before a process is started.
    for (const path of [join(folder, 'inner'), join(folder, 'gone'), 'a file', `${file}\0`])
      expect(await fetchHostAsset(path, { program })).toBe(null)
  })

  it('continues after a pause, but never with the content of another file', async () => {
    const bytes = Buffer.alloc(3_000_000, 'old\n')
    // Only these timers are simulated, so the child process and its pipe still work in real time.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    onTestFinished(() => void vi.useRealTimers())
    writeFileSync(file, bytes)
    const read = async (during: () => void) => {
      const reader = (await fetchHostAsset(file, { program }))!.getReader()
      let length = (await reader.read()).value!.length
      // This exceeds the idle limit of 30 seconds, so the process is ended and the next read must
      // start another one at the offset reached.
      vi.advanceTimersByTime(60_000)
      during()
      for (;;) {
        const { done, value } = await reader.read()
        if (done) return length
        length += value.length
      }
    }
    expect(await read(() => {})).toBe(bytes.length)
    // The new content has the same size and is written into the same file, so only the times in
    // the version reveal the change.
    await expect(read(() => writeFileSync(file, Buffer.alloc(3_000_000, 'new\n')))).rejects.toThrow(
      'Host file changed while reading.',
    )
  })
})
