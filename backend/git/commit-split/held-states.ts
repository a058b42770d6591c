import { existsSync } from 'node:fs'
import { readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { removeFile } from '@system/files.ts'
import { findCommit, requireRepository } from '../repository.ts'
import { runGit } from '../run-git.ts'

const MARK = 'orvo-split'
const PACK_TIMEOUT = 10 * 60_000

/**
 * Protects the given captured commits of a checkout from git's garbage collection, and drops the protection of all others. They
 * are stored in packs with a `.keep` file. A ref would protect them too, but `git push --mirror` would publish it, with files
 * that were never committed.
 */
export async function holdCaptured({ cwd, shas }: { cwd: string; shas: string[] }): Promise<null> {
  const { commonDir, gitDir, root } = await requireRepository(cwd)
  const folder = join(commonDir, 'objects', 'pack')
  const held = new Set<string>()
  for (const name of await readdir(folder).catch(() => [])) {
    if (!name.endsWith('.keep')) continue
    const path = join(folder, name)
    const [mark, sha = '', place = ''] = (await readFile(path, 'utf8').catch(() => '')).split('\n')
    if (mark !== MARK) continue
    if (place === gitDir && shas.includes(sha)) held.add(sha)
    // The pack belongs to another checkout. It is kept as long as that checkout exists.
    else if (place === gitDir || !existsSync(place)) await removeFile(path)
  }
  for (const sha of shas) {
    if (held.has(sha) || !(await findCommit(root, sha))) continue
    const args = ['pack-objects', '--quiet', '--revs', '--window=0', join(folder, 'pack')]
    const input = `${sha}\n^${sha}^1\n`
    const name = (await runGit(root, args, { input, timeoutMs: PACK_TIMEOUT })).trim()
    await writeFile(join(folder, `pack-${name}.keep`), [MARK, sha, gitDir, ''].join('\n'))
  }
  return null
}
