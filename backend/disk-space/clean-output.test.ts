import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { quoteWord } from '@system/shells.ts'
import { TestRepository } from '../git/test-repository.ts'
import { cleanOutput, findOutputHolders, findProtectedOutput, type OutputPlace } from './clean-output.ts'
import { measureFolder } from './measure-folder.ts'
import { takeAway } from '../folders/remove-folder.ts'

let repo: TestRepository
let outside: string
const started: ChildProcess[] = []
const put = (path: string, text = 'x') => {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, text)
}
const at = (path: string) => join(repo.cwd, path)
const shell = (command: string) =>
  execFileSync('bash', ['-c', command], { cwd: repo.cwd, stdio: ['ignore', 'pipe', 'ignore'] }).toString()
/** Makes all files a day old, because new ones aren't cleaned. */
const age = () => shell(`find . -depth -exec touch -h -d '1 day ago' {} + || true`)
/** Starts a program. With `speaks`, waits until it has printed something, because it isn't ready before. */
async function start(program: string, args: string[], cwd = '/', speaks = false): Promise<void> {
  const child = spawn(program, args, { cwd, stdio: ['ignore', 'pipe', 'ignore'] })
  started.push(child)
  await (speaks ? once(child.stdout, 'data') : once(child, 'spawn'))
}
const clean = async (relativePath: string, more: Partial<OutputPlace> = {}) =>
  (await cleanOutput({ root: repo.cwd, relativePath, ...more })).holder
const besides = () => readdirSync(repo.folder).toSorted()
/** Adds a repository with build output below the first one. */
function addRepository(): void {
  for (const name of ['package.json', '.gitignore', 'node_modules/x'])
    put(at(`packages/own/${name}`), name === '.gitignore' ? 'node_modules' : '{}')
  shell('git init -q packages/own')
}

beforeEach(() => {
  repo = new TestRepository()
  outside = join(repo.folder, 'outside')
  put(join(outside, 'treasure'), 'gold')
  repo.write('.gitignore', 'node_modules\ndist/\npackages\n')
  repo.write('package.json', '{}')
  repo.commit('first')
  for (const name of ['a', 'b']) repo.write(`node_modules/${name}/index.js`, 'x')
})
afterEach(async () => {
  for (const child of started.splice(0)) child.kill('SIGKILL')
  expect(readFileSync(join(outside, 'treasure'), 'utf8')).toBe('gold')
  await repo.remove()
})

describe('removes', () => {
  test.each<[string, () => unknown, string?]>([
    ['a plain folder', () => {}],
    [
      'one with odd names',
      () => [' a', "it's", 'li\nne', '[id]', '-rf', '*'].forEach(name => put(at(`node_modules/${name}/x`))),
    ],
    ['one with names that are no text', () => shell(`touch "$(printf 'node_modules/\\xff\\xfe')"`)],
    [
      'one below a folder with signs of a pattern',
      () => ['package.json', 'node_modules/x'].forEach(name => put(at(`app/[id]/${name}`))),
      'app/[id]/node_modules',
    ],
    ['one with pipes', () => shell('mkfifo node_modules/pipe')],
    ['write-protected folders', () => shell('chmod 555 node_modules/a node_modules/b')],
    [
      'links that lead out, not what they lead to',
      () => {
        symlinkSync(outside, at('node_modules/out'))
        symlinkSync('.', at('node_modules/loop'))
        linkSync(join(outside, 'treasure'), at('node_modules/same'))
      },
    ],
  ])('%s', async (_, prepare, path = 'node_modules') => {
    prepare()
    age()
    expect(await clean(path)).toBeNull()
    expect([existsSync(at(path)), besides()]).toEqual([false, ['outside', 'repo', 'trusted-repositories']])
  })
})

describe('leaves', () => {
  test.each<[string, string, () => unknown, string?]>([
    ['what lies outside', 'guard', () => {}, '../outside'],
    [
      'a link',
      'guard',
      () => {
        rmSync(at('node_modules'), { recursive: true })
        symlinkSync(outside, at('node_modules'))
      },
    ],
    [
      'what lies behind a link',
      'guard',
      () => {
        put(join(outside, 'package.json'))
        put(join(outside, 'node_modules/x'))
        symlinkSync(outside, at('packages'))
      },
      'packages/node_modules',
    ],
    ['a committed file', 'dirty', () => repo.git('add', '-f', 'node_modules/a/index.js')],
    ['what git does not ignore', 'dirty', () => put(at('.next/x')), '.next'],
    [
      'data of a person in an ignored folder',
      'guard',
      () => {
        put(at('dist/data.db'))
        rmSync(at('package.json'))
      },
      'dist',
    ],
    ['a repository', 'dirty', () => shell('git init -q node_modules/fork')],
    ['a worktree', 'dirty', () => repo.git('worktree', 'add', '-q', 'node_modules/tree')],
    [
      'what belongs to another checkout',
      'guard',
      () => {
        addRepository()
        repo.trust(at('packages/own'))
      },
      'packages/own/node_modules',
    ],
    ['what lies in an untrusted repository', 'guard', () => addRepository(), 'packages/own/node_modules'],
    ['what a program uses', 'process', () => start('sleep', ['60'], at('node_modules/a'))],
    ['what a server of the checkout may read', 'process', () => start('sleep', ['60'], repo.cwd)],
    [
      'the program that runs from it',
      'openFile',
      () => {
        shell('cp "$(command -v sleep)" node_modules/a/run')
        return start(at('node_modules/a/run'), ['60'])
      },
    ],
    ['an open file', 'openFile', () => start('tail', ['-f', at('node_modules/a/index.js')], '/', true)],
  ])('%s', async (_, kind, prepare, path = 'node_modules') => {
    await prepare()
    age()
    expect(await clean(path)).toMatchObject({ kind })
    expect([!!lstatSync(at(path), { throwIfNoEntry: false }), besides()]).toEqual([
      true,
      ['outside', 'repo', 'trusted-repositories'],
    ])
  })

  test.runIf(process.getuid?.() === 0 && process.platform === 'linux')(
    'what a container was given',
    async () => {
      const mount = `mkdir in && mount --bind ${quoteWord(at('node_modules'))} in && echo up && cd / && sleep 60`
      await start('unshare', ['--mount', '--fork', '--kill-child', 'sh', '-c', mount], outside, true)
      age()
      expect(await clean('node_modules')).toMatchObject({ kind: 'process' })
    },
  )
  test('what the person accepted is removed, but not if something else uses it', async () => {
    await start('sleep', ['60'], at('node_modules/a'))
    age()
    const place = { root: repo.cwd, relativePath: 'node_modules' }
    const { block, uses } = await findOutputHolders(place)
    expect([block, uses.length]).toEqual([null, 1])
    await start('sleep', ['60'], at('node_modules/b'))
    const agreed = [{ kind: 'process', name: 'sleep', pid: 1 }] as const
    expect(await clean('node_modules', { agreed })).toMatchObject({ kind: 'process' })
    // The person has agreed while one program used the folder. A second one was started since, so the folder is kept.
    expect(await clean('node_modules', { agreed: uses })).toMatchObject({ kind: 'process' })
    const { uses: all } = await findOutputHolders(place)
    expect(all.length).toBe(2)
    expect(await clean('node_modules', { agreed: all })).toBeNull()
  })
  test.each<[string, (path: string) => string, boolean]>([
    ['a folder above', dirname, true],
    [
      'a link to a folder above',
      path => {
        symlinkSync(dirname(path), join(repo.folder, 'link'))
        return join(repo.folder, 'link', '*')
      },
      true,
    ],
    ['its name', () => 'node_modules/', true],
    ['a file in it', path => join(path, 'a/index.js'), true],
    ['files of that name, which packages bring as well', () => '**/index.js', false],
    ['files of that name, which lie beside the packages', () => '**/.env*', true],
  ])('what the person protects by %s', async (_, patternOf, isKept) => {
    put(at('node_modules/.env.local'))
    age()
    const protect = [patternOf(at('node_modules'))]
    const holder = await clean('node_modules', { protect })
    expect(holder?.kind ?? null).toBe(isKept ? 'guard' : null)
    expect(existsSync(at('node_modules'))).toBe(isKept)
  })
  test('a worktree whose installed packages contain a protected file', async () => {
    put(at('package-lock.json'))
    put(at('node_modules/.env'))
    repo.git('config', 'status.showUntrackedFiles', 'no')
    expect(await findProtectedOutput({ path: repo.cwd, protect: ['**/.env*'] })).toContain(
      'node_modules/.env',
    )
    rmSync(at('node_modules'), { recursive: true })
    expect(await findProtectedOutput({ path: repo.cwd, protect: ['**/.env*'] })).toBeNull()
  })
  test('what was built since somebody looked, and what Cargo did not make', async () => {
    age()
    const { newestMtimeMs } = (await measureFolder(repo.cwd, () => false))!.outputs[0]!
    shell("touch -d '1 hour ago' node_modules/a/index.js")
    expect(await clean('node_modules', { newestMs: newestMtimeMs })).toEqual({ kind: 'changedSinceScan' })
    const other = { root: at('node_modules'), relativePath: '', isCargoTarget: true }
    expect((await cleanOutput(other)).holder).toMatchObject({ kind: 'guard' })
    put(at('node_modules/.rustc_info.json'))
    put(at('node_modules/debug/.fingerprint/x'))
    age()
    // With `--target-dir .`, Cargo builds beside the sources.
    expect((await cleanOutput(other)).holder).toMatchObject({ kind: 'guard' })
    for (const name of ['a', 'b']) rmSync(at(`node_modules/${name}`), { recursive: true })
    age()
    expect((await cleanOutput(other)).holder).toBeNull()
  })
  test('output of a project below its repository goes, one of a checkout within another stays', async () => {
    for (const name of ['package.json', 'node_modules/x']) put(at(`apps/web/${name}`))
    age()
    const place = { root: at('apps/web'), relativePath: 'node_modules' }
    expect((await cleanOutput(place)).holder).toMatchObject({ kind: 'guard' })
    expect((await cleanOutput({ ...place, mayLieDeeper: true })).holder).toBeNull()
  })
  test('what was changed a minute ago', async () => {
    expect(await clean('node_modules')).toEqual({ kind: 'recentlyModified', minutesAgo: 0 })
  })
  test('what became a link, and what was built anew meanwhile', async () => {
    const path = at('node_modules')
    await expect(
      takeAway(path, async moved => {
        put(join(path, 'fresh'))
        return `${moved} is used`
      }),
    ).rejects.toThrow('made anew')
    expect(readdirSync(path)).toEqual(['fresh'])
    renameSync(path, `${path}.old`)
    symlinkSync(outside, path)
    await expect(takeAway(path, () => Promise.resolve(null))).rejects.toThrow('no folder')
  })
})

test('measures what deleting frees: files with links elsewhere take no extra space', async () => {
  repo.write('node_modules/big', 'x'.repeat(100_000))
  linkSync(at('node_modules/big'), join(outside, 'store'))
  repo.write('node_modules/own', 'x'.repeat(50_000))
  linkSync(at('node_modules/own'), at('node_modules/twice'))
  const { outputs, uniqueBytes } = (await measureFolder(repo.cwd, () => false))!
  expect(outputs).toMatchObject([{ relativePath: 'node_modules', ecosystem: 'node' }])
  expect(outputs[0]!.uniqueBytes).toBeGreaterThan(50_000)
  expect(outputs[0]!.uniqueBytes).toBeLessThan(90_000)
  expect(uniqueBytes).toBeGreaterThan(outputs[0]!.uniqueBytes)
})
