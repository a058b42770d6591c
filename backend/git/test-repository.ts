import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { toRealPath } from '@system/places.ts'
import { trustRepository } from './trust.ts'

const CONFIG = `[core]
	repositoryformatversion = 0
	filemode = true
	bare = false
	logallrefupdates = true
[user]
	name = Test
	email = test@example.com
`

export class TestRepository {
  /** A real path, as all folders have one once they are known to the backend. */
  readonly folder = toRealPath(mkdtempSync(join(tmpdir(), 'orvo-git-')))
  readonly cwd = join(this.folder, 'repo')

  /**
   * Writes the files of a new repository by hand. `git init` and two calls of `git config` would take ten times as long, for each
   * of some 300 tests.
   */
  constructor() {
    for (const name of ['hooks', 'info', 'objects', 'refs/heads'])
      mkdirSync(join(this.cwd, '.git', name), { recursive: true })
    this.write('.git/HEAD', 'ref: refs/heads/main\n')
    this.write('.git/config', CONFIG)
    this.trust()
  }
  git(...args: string[]): string {
    return execFileSync('git', args, { cwd: this.cwd, encoding: 'utf8', stdio: ['ignore', 'pipe', 'pipe'] })
  }
  gitBytes(...args: string[]): Buffer {
    return execFileSync('git', args, { cwd: this.cwd, stdio: ['ignore', 'pipe', 'pipe'] })
  }
  write(path: string, content: string | Uint8Array): void {
    mkdirSync(dirname(join(this.cwd, path)), { recursive: true })
    writeFileSync(join(this.cwd, path), content)
  }
  commit(message: string): string {
    this.git('add', '--all')
    this.git('commit', '-q', '--allow-empty', '-m', message)
    return this.git('rev-parse', 'HEAD').trim()
  }
  /** Makes a commit of all files, and points a ref to it as a fetch would do. Git's log then doesn't say that it was made here. */
  receive(ref: string): string {
    this.git('add', '--all')
    const made = ['-c', 'user.name=Alice', 'commit-tree', '-p', 'HEAD', '-m', 'theirs']
    const commit = this.git(...made, this.git('write-tree').trim()).trim()
    this.git('update-ref', ref, commit)
    this.git('reset', '-q', '--hard')
    return commit
  }
  /** Says yes for the person to a repository that a test has made, by default to this one. */
  trust(cwd = this.cwd): void {
    process.env.ORVO_DATA ??= this.folder
    trustRepository(cwd)
  }
  /** Retries the deletion, because git may still be collecting garbage in the background. */
  async remove(): Promise<void> {
    if (process.env.ORVO_DATA === this.folder) delete process.env.ORVO_DATA
    await rm(this.folder, { recursive: true, force: true, maxRetries: 10 })
  }
}
