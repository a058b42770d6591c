import { readdirSync, readFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { TestRepository } from '../test-repository.ts'
import { TreeWatch } from './tree-watch.ts'

vi.mock('@system/disks.ts', async load => ({
  ...(await load<typeof import('@system/disks.ts')>()),
  findWatchLimit: () => 400,
}))

/** Counts the folders that this process watches. */
const countWatches = () =>
  readdirSync('/proc/self/fdinfo')
    .map(name => {
      try {
        return readFileSync(`/proc/self/fdinfo/${name}`, 'utf8').match(/^inotify /gm)?.length ?? 0
      } catch {
        return 0
      }
    })
    .reduce((sum, count) => sum + count, 0)

test.runIf(process.platform === 'linux').each(['first', 'next'])(
  'the %s checkout with more folders than may be watched leaves them to other programs, and still reports changes',
  async () => {
    const repo = new TestRepository()
    for (let n = 0; n < 100; n++) repo.write(`${n}/file`, 'one')
    repo.commit('first')
    const before = countWatches()
    let notices = 0
    const { cwd: root } = repo
    const gitDir = `${root}/.git`
    const watch = new TreeWatch(
      { root, gitDir, commonDir: gitDir },
      () => notices++,
      () => false,
      { settleMs: 10, betweenMs: 20 },
    )
    await watch.start()
    expect(countWatches() - before).toBeLessThan(20)
    await expect.poll(() => notices).toBeGreaterThan(0)
    // The second change of the same file isn't visible in `git status`.
    for (const text of ['two', 'six']) {
      notices = 0
      repo.write('99/file', text)
      await expect.poll(() => notices).toBeGreaterThan(0)
    }
    watch.close()
    expect(countWatches()).toBe(before)
    await repo.remove()
  },
)
