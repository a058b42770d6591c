import { afterEach, expect, test, vi } from 'vitest'

const { sent, stop } = vi.hoisted(() => ({ sent: [] as object[], stop: new AbortController() }))
// The person presses "Stop" while the start-up files of their shell are still running.
vi.mock('../environment.ts', () => ({ learnOwnEnvironment: async () => stop.abort() }))
vi.mock('../own-process.ts', () => ({
  startOwnProcess: () => ({ send: (message: object) => sent.push(message), close() {}, kill() {} }),
}))

const { platform } = process
afterEach(() => void Object.defineProperty(process, 'platform', { value: platform }))

test.each(['linux', 'darwin'])('on %s, no command begins after it was stopped', async system => {
  Object.defineProperty(process, 'platform', { value: system })
  vi.resetModules()
  const { ShellClient } = await import('./shell-process.ts')
  const client = new ShellClient()
  const request = { command: 'true', cwd: '/', timeoutMs: null, signal: stop.signal }
  await expect(client.run(request)).rejects.toThrow('aborted')
  expect(sent).toEqual([])
  await client.close()
})
