import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { askGitAbout } from './ask-git.ts'

/**
 * Returns when commits were made, in milliseconds, by their ids. `objects` names the folders in which git keeps them. The person may
 * not trust these repositories yet, and git would read their settings, which can name programs. So it runs in an empty repository that
 * only borrows the objects.
 */
export async function readCommitTimes(
  objects: readonly string[],
  commits: readonly string[],
): Promise<Map<string, number>> {
  const gitDir = await mkdtemp(join(tmpdir(), 'orvo-commits-'))
  try {
    await mkdir(join(gitDir, 'refs'))
    await mkdir(join(gitDir, 'objects', 'info'), { recursive: true })
    await writeFile(join(gitDir, 'HEAD'), 'ref: refs/heads/main\n')
    // In quotes, a path may contain any letter.
    const borrowed = objects.map(folder => `${JSON.stringify(folder)}\n`)
    await writeFile(join(gitDir, 'objects', 'info', 'alternates'), borrowed.join(''))
    const list = ['rev-list', '--timestamp', '--no-walk=unsorted', '--ignore-missing', '--stdin']
    const told = await askGitAbout({ gitDir, commonDir: gitDir }, `${commits.join('\n')}\n`, ...list)
    const lines = told.matchAll(/^(\d+) (\w+)$/gm)
    return new Map([...lines].map(([, seconds, commit]) => [commit!, Number(seconds) * 1000]))
  } finally {
    await rm(gitDir, { recursive: true, force: true })
  }
}
