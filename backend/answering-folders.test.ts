import { stat } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { isAnswering, noteAnswering } from './answering-folders.ts'

vi.mock('node:fs/promises', () => ({ stat: vi.fn() }))
vi.mock('node:timers/promises', () => ({ setTimeout: vi.fn() }))

test('a folder on a lost disk is left out until it answers, and delays only the first check', async () => {
  let comeBack = () => {}
  const back = new Promise<never>(done => (comeBack = done as () => void))
  vi.mocked(stat).mockImplementation(path => (path === '/far' ? back : Promise.reject(new Error('gone'))))
  const folders = ['/here', '/far']
  vi.mocked(sleep).mockImplementationOnce(() => new Promise(done => setImmediate(done)))
  await noteAnswering(folders)
  expect(folders.filter(isAnswering)).toEqual(['/here'])
  // From now on the time to wait never ends.
  vi.mocked(sleep).mockReturnValue(new Promise(() => {}))
  await noteAnswering(folders)
  comeBack()
  await expect.poll(() => folders.filter(isAnswering)).toEqual(folders)
})
