import { stat } from 'node:fs/promises'
import { expect, test, vi } from 'vitest'
import { isAnswering, noteAnswering } from './answering-folders.ts'

vi.mock('node:fs/promises', () => ({ stat: vi.fn() }))

test('a folder on a lost disk is left out until it answers, and delays only the first check', async () => {
  let comeBack = () => {}
  const back = new Promise<never>(done => (comeBack = done as () => void))
  vi.mocked(stat).mockImplementation(path => (path === '/far' ? back : Promise.reject(new Error('gone'))))
  const folders = ['/here', '/far']
  await noteAnswering(folders)
  expect(folders.filter(isAnswering)).toEqual(['/here'])
  const again = performance.now()
  await noteAnswering(folders)
  expect(performance.now() - again).toBeLessThan(400)
  comeBack()
  await expect.poll(() => folders.filter(isAnswering)).toEqual(folders)
})
