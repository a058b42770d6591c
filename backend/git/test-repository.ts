import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { aroundEach } from 'vitest'
import { inOneCommand } from './locate-repository.ts'
import { trustOwnRepository } from './trust.ts'
import { requireRepository } from './repository.ts'

const CONFIG = `[core]
	repositoryformatversion = 0
	filemode = true
	bare = false
	logallrefupdates = true
[user]
	name = Test
	email = test@example.com
`

// Each test runs like one command, so that a repository is located only once.
aroundEach(run => inOneCommand(run))

export class TestRepository {
  readonly folder = mkdtempSync(join(tmpdir(), 'orvo-git-'))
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
  async trust(): Promise<void> {
    process.env.ORVO_DATA = this.folder
    await trustOwnRepository(await requireRepository(this.cwd))
  }
  /** Retries the deletion, because git may still be collecting garbage in the background. */
  async remove(): Promise<void> {
    await rm(this.folder, { recursive: true, force: true, maxRetries: 10 })
  }
}
