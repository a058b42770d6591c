import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { delimiter, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { quoteWord } from '@system/shells.ts'
import { commitChanges } from './changes.ts'
import { explain } from './git-error.ts'
import { locateRepository } from './locate-repository.ts'
import { readCommitGraph } from './reads/commit-graph.ts'
import { fetchRepository } from './remotes.ts'
import { runGit } from './run-git.ts'
import { TestRepository } from './test-repository.ts'
import { readStatus } from './worktrees/worktree-changes.ts'

let repo: TestRepository
beforeEach(() => {
  repo = new TestRepository()
  repo.commit('first')
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await repo.remove()
})

test('a remote that needs a login gives an error, not a prompt', async () => {
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(repo.folder, 'none'))
  vi.stubEnv('GIT_ASKPASS', undefined)
  vi.stubEnv('SSH_ASKPASS', undefined)
  const server = createServer((_, response) =>
    response.writeHead(401, { 'WWW-Authenticate': 'Basic realm="git"' }).end(),
  )
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  repo.git('remote', 'add', 'origin', `${address}/one.git`)
  await expect(fetchRepository({ cwd: repo.cwd, limit: 1 })).rejects.toThrow(`${address} asks for a login`)
  server.close()
})

test.each([
  'server certificate verification failed. CAfile: none CRLfile: none',
  'SSL certificate problem: self-signed certificate',
  "SSL: no alternative certificate subject name matches target host name 'forge.test'",
  'schannel: SNI or certificate check failed: SEC_E_WRONG_PRINCIPAL (0x80090322)',
])('where a hotel answers for every server, git\'s "%s" leads to its sign-in', async said => {
  const output = `fatal: unable to access 'https://zoe:secret@forge.test/zoe/reise.git/': ${said}\n`
  const { message } = explain(new Error('failed'), output, repo.cwd, 'fetch')
  expect(message).toMatch(/^Git can't be sure that forge\.test has answered.+ sign in, do that in a browser/)
})

test.each([
  "unable to unlink old 'docs/plan 1.pdf': Invalid argument",
  'unable to create file docs/plan 1.pdf: Permission denied',
])('on Windows, a file that is open elsewhere is named: %s', said => {
  const { platform } = process
  Object.defineProperty(process, 'platform', { value: 'win32' })
  const { message } = explain(new Error('failed'), `error: ${said}\nfatal: it failed\n`, repo.cwd, 'switch')
  Object.defineProperty(process, 'platform', { value: platform })
  expect(message).toMatch(/^Git can't change docs\/plan 1\.pdf, because another program has it open/)
})

test('a large file that Git LFS could not download is named with the reason', () => {
  const said = 'batch response: This repository exceeded its LFS budget.'
  const output = `Downloading ui/hero.png (400 KB)
Error downloading object: ui/hero.png (c82481b): Smudge error: Error downloading ui/hero.png (${'c8'.repeat(32)}): ${said}

Errors logged to '/home/zoe/shop/.git/lfs/logs/1.log'.
error: external filter 'git-lfs filter-process' failed
fatal: ui/hero.png: smudge filter lfs failed
`
  const { message } = explain(new Error('failed'), output, repo.cwd, 'pull')
  expect(message).toBe(`Git LFS couldn't download ui/hero.png: ${said}`)
})

test('an automatic fetch asks for no passphrase', async () => {
  const script = (name: string, text: string) => {
    writeFileSync(join(repo.folder, name), `#!/bin/sh\n${text}\n`, { mode: 0o755 })
    return join(repo.folder, name)
  }
  const asked = join(repo.folder, 'asked')
  vi.stubEnv('SSH_ASKPASS', script('ask', `touch "${asked}"; exit 1`))
  const denied = 'echo "git@forge.test: Permission denied (publickey)." >&2; exit 255'
  const ssh = script('ssh', `"$SSH_ASKPASS" "Passphrase:" || { ${denied}; }`)
  repo.git('config', 'core.sshCommand', quoteWord(ssh))
  repo.git('remote', 'add', 'origin', 'git@forge.test:acme/app.git')
  for (const unasked of [true, false]) {
    const fetching = fetchRepository({ cwd: repo.cwd, limit: 1, unasked })
    await expect(fetching).rejects.toThrow('run ssh-add in a terminal')
    expect(existsSync(asked)).toBe(!unasked)
  }
})

test('the first commit without a name in the settings says what is missing', async () => {
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(repo.folder, 'none'))
  repo.git('config', '--remove-section', 'user')
  // Git makes up an address here, as it does on macOS.
  const names = { GIT_COMMITTER_EMAIL: undefined, GIT_AUTHOR_EMAIL: undefined, EMAIL: undefined }
  for (const [name, value] of Object.entries(names)) vi.stubEnv(name, value)
  repo.write('file', 'text')
  const request = { cwd: repo.cwd, message: 'Second', noVerify: false, autoStageAll: true }
  const said = { reason: 'nameless', message: expect.stringContaining("Git doesn't know you yet") }
  await expect(commitChanges(request)).rejects.toMatchObject(said)
  vi.stubEnv('EMAIL', 'jane@example.com')
  await commitChanges(request)
  expect(repo.git('log', '-1', '--format=%ae')).toBe('jane@example.com\n')
})

test('a folder of another user gives the command that makes an exception for it', async () => {
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(repo.folder, 'none'))
  vi.stubEnv('GIT_TEST_ASSUME_DIFFERENT_OWNER', '1')
  const said = {
    reason: 'needsTerminal',
    message: expect.stringContaining(`safe.directory ${quoteWord(repo.cwd)}`),
  }
  await expect(runGit(repo.cwd, ['status'])).rejects.toMatchObject(said)
})

test.runIf(process.platform !== 'win32')('a fetch that is stopped leaves no process behind', async () => {
  const started = join(repo.folder, 'ssh.pid')
  writeFileSync(join(repo.folder, 'ssh'), `#!/bin/sh\necho $$ > "${started}"\nexec sleep 600\n`, {
    mode: 0o755,
  })
  repo.git('config', 'core.sshCommand', quoteWord(join(repo.folder, 'ssh')))
  repo.git('remote', 'add', 'origin', 'git@forge.test:acme/app.git')
  const stop = new AbortController()
  const fetching = runGit(repo.cwd, ['fetch', 'origin'], { signal: stop.signal })
  fetching.catch(() => {})
  await expect.poll(() => existsSync(started) && readFileSync(started, 'utf8')).toMatch(/\d\n/)
  const ssh = Number(readFileSync(started, 'utf8'))
  stop.abort()
  await expect(fetching).rejects.toMatchObject({ reason: 'stopped' })
  const isThere = () => {
    try {
      return process.kill(ssh, 0)
    } catch {
      return false
    }
  }
  await expect.poll(isThere).toBe(false)
})

test('a refused push shows the reason given by the hook or the remote', async () => {
  const remote = join(repo.folder, 'remote.git')
  repo.git('init', '-q', '--bare', remote)
  repo.git('remote', 'add', 'origin', remote)
  const ownHook = join(repo.cwd, '.git', 'hooks', 'pre-push')
  const refusal = async (folder: string, hook: string, script: string, passed = '') => {
    writeFileSync(ownHook, `#!/bin/sh\n${passed}\n`, { mode: 0o755 })
    const path = join(folder, 'hooks', hook)
    writeFileSync(path, `#!/bin/sh\n${script}\nexit 1\n`, { mode: 0o755 })
    const push = runGit(repo.cwd, ['push', '--quiet', 'origin', 'HEAD:refs/heads/main'])
    const { message } = await push.then(
      () => new Error('pushed'),
      (error: Error) => error,
    )
    rmSync(path)
    return message
  }
  const progress = 'for i in $(seq 20); do echo "✓ $i"; echo "✓" >&2; done'
  const protectedBranch = 'echo "error: Protected branch."; echo "Open a pull request."'
  expect([
    await refusal(join(repo.cwd, '.git'), 'pre-push', 'echo "1 problem"; echo "a.js:3 bad" >&2'),
    await refusal(remote, 'pre-receive', protectedBranch, progress),
    await refusal(remote, 'pre-receive', '', progress),
    await refusal(join(repo.cwd, '.git'), 'pre-push', ''),
  ]).toEqual([
    'a.js:3 bad\n1 problem',
    'Protected branch.\nOpen a pull request.\npre-receive hook declined',
    'pre-receive hook declined',
    'The push was refused without a reason.',
  ])
})

test.each([
  [['a'], 'newFiles', "a isn't in git yet and would be overwritten. Move it away or commit it first."],
  [
    ['a', 'b', 'c', 'd'],
    'manyNewFiles',
    "a and 3 more files aren't in git yet and would be overwritten. Move them away or commit them first.",
  ],
])('new files that would be overwritten are named: %s', async (names, reason, message) => {
  repo.git('switch', '-q', '-c', 'other')
  for (const name of names) repo.write(name, 'theirs')
  repo.commit('theirs')
  repo.git('switch', '-q', 'main')
  for (const name of names) repo.write(name, 'ours')
  for (const command of ['switch', 'merge'])
    await expect(runGit(repo.cwd, [command, 'other'])).rejects.toMatchObject({ message, reason })
})

test.runIf(process.platform !== 'win32')('an older git works, and an error names what it lacks', async () => {
  const path = process.env.PATH!
  repo.write(
    'bin/git',
    `#!/bin/sh\ncase "$*" in *worktree*-z | *merge-tree* | *--path-format*) exit 129; esac\nPATH='${path}' exec git "$@"\n`,
  )
  chmodSync(join(repo.cwd, 'bin/git'), 0o755)
  vi.stubEnv('PATH', `${join(repo.cwd, 'bin')}${delimiter}${path}`)
  const graph = await readCommitGraph({ cwd: repo.cwd, mode: 'auto', branchRefs: [], limit: 5 })
  expect(graph.rows).toHaveLength(1)
  const worktree = join(repo.folder, 'tree')
  repo.git('worktree', 'add', '-q', worktree)
  expect((await locateRepository(worktree)).commonDir).toBe(join(repo.cwd, '.git'))
  await expect(runGit(repo.cwd, ['merge-tree', '--write-tree', 'HEAD', 'HEAD'])).rejects.toThrow('newer Git')
})

test.runIf(process.platform !== 'win32')(
  'a project keeps the letter of its network drive, which git replaces by an address',
  async () => {
    const path = process.env.PATH!
    const script = `#!/bin/sh\nPATH='${path}' git "$@" | sed "s,^$DRIVE,//server/share,"\n`
    repo.write('bin/git', script)
    chmodSync(join(repo.cwd, 'bin/git'), 0o755)
    vi.stubEnv('DRIVE', repo.cwd)
    vi.stubEnv('PATH', `${join(repo.cwd, 'bin')}${delimiter}${path}`)
    expect((await locateRepository(join(repo.cwd, 'bin'))).root).toBe(repo.cwd)
  },
)

test('a subfolder that looks like a bare repository is ignored, and its programs never run', async () => {
  const proof = join(repo.folder, 'ran')
  for (const name of ['objects', 'refs']) mkdirSync(join(repo.cwd, 'sub', name), { recursive: true })
  repo.write('sub/HEAD', 'ref: refs/heads/main\n')
  const config = [
    '[core]',
    'repositoryformatversion = 0',
    'worktree = .',
    `fsmonitor = "touch ${proof}; false"`,
  ]
  repo.write('sub/config', config.join('\n'))
  expect(await readStatus({ cwd: join(repo.cwd, 'sub') })).toBeNull()
  expect(existsSync(proof)).toBe(false)
})

test('messages keep their letters where the settings name an older encoding', async () => {
  const { cwd } = repo
  repo.git('config', 'i18n.commitEncoding', 'ISO-8859-1')
  repo.write('message', Buffer.from('Größe', 'latin1'))
  repo.git('commit', '--allow-empty', '--quiet', '-F', 'message')
  repo.write('file', 'text')
  await commitChanges({ cwd, message: 'Höhe', noVerify: false, autoStageAll: true })
  expect(repo.git('log', '-2', '--format=%s', '--encoding=UTF-8')).toBe('Höhe\nGröße\n')
  expect(await runGit(cwd, ['log', '-2', '--format=%s'])).toBe('Höhe\nGröße\n')
})
