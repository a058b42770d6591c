import { execFile, execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { toRealPath } from '@system/places.ts'

const run = promisify(execFile)

export const LINES = Array.from({ length: 60 }, (_, i) => `line ${i + 1}`)

export class SampleFolder {
  readonly root = toRealPath(mkdtempSync(join(tmpdir(), 'orvo-forge-')))

  git(checkout: string, ...args: string[]): string {
    const who = [
      '-c',
      'user.name=Ann',
      '-c',
      'user.email=ann@example.test',
      '-c',
      'protocol.file.allow=always',
    ]
    return execFileSync('git', ['-C', join(this.root, checkout), ...who, ...args], {
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'pipe'],
    }).trim()
  }
  write(checkout: string, path: string, text: string): void {
    const file = join(this.root, checkout, path)
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, text)
  }
  commit(checkout: string, message: string): string {
    this.git(checkout, 'add', '--all')
    this.git(checkout, 'commit', '--quiet', '--message', message)
    return this.git(checkout, 'rev-parse', 'HEAD')
  }

  /**
   * Creates a bare repository with the branches "feature", "rival" (which conflicts with it) and "small". Each changes `app.txt`;
   * "feature" also changes the given number of other files.
   */
  makeRepository(fullName: string, files = 0): void {
    const work = `work-${fullName.replaceAll('/', '-')}`
    const bare = join(this.root, `${fullName}.git`)
    const file = (i: number) => `src/part-${i % 20}/file-${i}.txt`
    const numbers = Array.from({ length: files }, (_, i) => i)
    const withLine = (at: number, text: string) =>
      `${LINES.map((line, i) => (i === at - 1 ? text : line)).join('\n')}\n`
    mkdirSync(join(this.root, work), { recursive: true })
    mkdirSync(dirname(bare), { recursive: true })
    this.git(work, 'init', '--quiet', '--initial-branch=main')
    this.write(work, 'app.txt', `${LINES.join('\n')}\n`)
    this.write(work, '.github/pull_request_template.md', '## Why\n\n## How it was tried\n')
    for (const i of numbers) this.write(work, file(i), `${LINES.join('\n')}\n`)
    this.commit(work, 'Begin')
    this.git(work, 'switch', '--quiet', '--create', 'feature')
    this.write(work, 'app.txt', withLine(20, 'line twenty'))
    for (const i of numbers)
      this.write(
        work,
        file(i),
        `${LINES.map((line, n) => (n % 10 === 5 ? `${line} changed` : line)).join('\n')}\n`,
      )
    this.commit(work, 'Say twenty in words')
    this.git(work, 'switch', '--quiet', '--create', 'rival', 'main')
    this.write(work, 'app.txt', withLine(20, 'LINE 20'))
    this.commit(work, 'Shout line twenty')
    this.git(work, 'switch', '--quiet', '--create', 'small', 'main')
    this.write(work, 'app.txt', withLine(50, 'line fifty'))
    this.commit(work, 'Say fifty in words')
    this.git(work, 'switch', '--quiet', 'main')
    execFileSync('git', ['clone', '--quiet', '--bare', join(this.root, work), bare], { stdio: 'ignore' })
    execFileSync('git', ['-C', bare, 'config', 'http.receivepack', 'true'])
  }
  /** Makes a fork, as it is right after the person pressed "Fork": with all branches of the original. */
  forkRepository(original: string, fork: string): void {
    const bare = join(this.root, `${fork}.git`)
    mkdirSync(dirname(bare), { recursive: true })
    execFileSync('git', ['clone', '--quiet', '--bare', join(this.root, `${original}.git`), bare])
    execFileSync('git', ['-C', bare, 'config', 'http.receivepack', 'true'])
  }
  /** Clones from the forge. Asynchronous, as the forge runs in this process. */
  async clone(base: string, fullName: string, name: string): Promise<string> {
    const folder = join(this.root, name)
    await run('git', ['clone', '--quiet', `${base}/${fullName}.git`, folder])
    await run('git', ['-C', folder, 'config', 'user.name', 'Bob'])
    await run('git', ['-C', folder, 'config', 'user.email', 'bob@example.test'])
    return folder
  }
  remove(): void {
    rmSync(this.root, { recursive: true, force: true, maxRetries: 10 })
  }
}
