import { stat } from 'node:fs/promises'
import { expect, test, vi } from 'vitest'
import { whenAnswering } from '../../answering-folders.ts'
import { lookRegularly } from './regular-looks.ts'

vi.mock('node:fs/promises', () => ({ stat: vi.fn() }))
vi.mock('node:timers/promises', async load => {
  const real = await load<typeof import('node:timers/promises')>()
  return { ...real, setTimeout: () => real.setImmediate() }
})

test("a checkout whose disk doesn't answer keeps no other from being looked at", async () => {
  vi.mocked(stat).mockImplementation(path =>
    path === '/lost' ? new Promise(() => {}) : Promise.reject(new Error('gone')),
  )
  let count = 0
  // Git begins with this question, too.
  const ends = [
    lookRegularly('/lost', () => whenAnswering('/lost')),
    lookRegularly('/here', async () => {
      count++
    }),
  ]
  await expect.poll(() => count).toBeGreaterThan(1)
  for (const end of ends) end()
})
