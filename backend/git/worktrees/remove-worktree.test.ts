/*
 * Removes worktrees from real git repositories and checks what is refused, what disappears and
 * what survives. Each test begins with a project of one commit, a worktree beside other folders,
 * and a folder `outside` whose content must survive. Removal has two stages that the tests take
 * apart: `remove` checks for losses, renames the folder and returns the new path as `rest`, and
 * `deleteTree` or `settleRemoval` deletes it later. So `siblings` still sees one entry after a
 * successful `remove`, and none after the deletion. `takeAway` is also called directly, to fail or
 * to object at the moment between the two stages.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { quoteWord } from '@system/shells.ts'
import { diskTasks } from '../../disk-space/disk-tasks.ts'
import { deleteTree, settleRemoval, takeAway } from '../../folders/remove-folder.ts'
import { TestRepository } from '../test-repository.ts'
import { removeWorktree } from './remove-worktree.ts'
import { addWorktree } from './worktrees.ts'

let repo: TestRepository
let tree: string
let outside: string
beforeEach(async () => {
  repo = new TestRepository()
  repo.write('.gitignore', 'node_modules\n.env\ndata/\n')
  repo.write('package.json', '{}')
  repo.write('package-lock.json', '{}')
  repo.commit('first')
  const parent = join(repo.folder, 'trees')
  tree = (await addWorktree({ cwd: repo.cwd, parent, name: 'fix', start: null })).path
  outside = join(repo.folder, 'outside')
  put(join(outside, 'treasure'), 'gold')
  // Git ignores this folder, and a lock file lies beside it. A removal that succeeds with the
  // check on therefore also shows that installed packages don't count as unsaved work.
  put(join(tree, 'node_modules/a/index.js'), 'x')
})
/** Returns the folder that git keeps for a worktree. */
const entryOf = (path: string) => join(repo.cwd, '.git/worktrees', basename(path))
afterEach(() => repo.remove())

function put(path: string, text = 'x'): void {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, text)
}
const inTree = (...args: string[]) => repo.git('-C', tree, ...args)
/**
 * A non-zero exit throws, so a command that is meant to fail has to end in `|| true`.
 */
const shell = (command: string) => execFileSync('bash', ['-c', command], { cwd: tree, stdio: 'ignore' })
/**
 * By default the worktree is kept if something would be lost. With `false` that check is skipped.
 */
const remove = (onlyIfSaved = true) => removeWorktree({ cwd: repo.cwd, path: tree, onlyIfSaved })
const siblings = () => readdirSync(dirname(tree))

describe("a worktree with unsaved work is kept when the person wasn't asked", () => {
  test.each<[string, () => unknown, string | RegExp]>([
    ['an ignored file', () => put(join(tree, '.env')), 'it holds .env, which git ignores'],
    [
      'an ignored folder of data',
      () => put(join(tree, 'data/db.sqlite')),
      'it holds data/db.sqlite, which git ignores',
    ],
    [
      'what people keep where builds write',
      () => {
        writeFileSync(join(tree, '.gitignore'), '*.log\nout\ndist\nnode_modules\n')
        inTree('commit', '-qam', 'ignore output')
        // Puts the commit on a second branch. Otherwise the commit would be a further reason to
        // keep the worktree, and the expected text wouldn't match. Other rows merge for the same
        // reason.
        repo.git('merge', '-q', 'velmora/fix')
        // Four files in dist are summed up as `dist/`, while the single file in out is named in
        // full.
        for (const path of ['bench.log', 'out/film.mp4', 'dist/a', 'dist/b', 'dist/c', 'dist/report.pdf'])
          put(join(tree, path))
      },
      'it holds bench.log, dist/, out/film.mp4, which git ignores',
    ],
    [
      'an ignored file among the scripts of a build',
      () => {
        put(join(tree, 'package.json'), '{"scripts":{"build":"node build/make.js"}}')
        put(join(tree, 'build/make.js'))
        inTree('add', '.')
        inTree('commit', '-qm', 'build')
        repo.git('merge', '-q', 'velmora/fix')
        // The folder holds a committed script beside this ignored file, so a build script in
        // package.json isn't enough to take its content for output.
        put(join(tree, 'build/.env'))
      },
      'it holds build/.env, which git ignores',
    ],
    [
      'an ignored folder that only has the name of installed packages',
      () => {
        writeFileSync(join(tree, '.gitignore'), 'vendor\nnode_modules\n')
        put(join(tree, 'go.sum'))
        inTree('add', '.')
        inTree('commit', '-qm', 'ignore packages')
        repo.git('merge', '-q', 'velmora/fix')
        // The first folder lies beside go.sum and passes as installed packages. The second has the
        // same name without such a file beside it, so its content is what gets named.
        for (const path of ['vendor/module/a.go', 'web/vendor/mine.js']) put(join(tree, path), 'x')
      },
      'it holds web/vendor/mine.js, which git ignores',
    ],
    [
      'a notebook whose outputs a filter leaves out',
      () => {
        put(join(tree, '.gitattributes'), '*.ipynb filter=strip\n')
        repo.git('config', 'filter.strip.clean', 'grep -v output')
        put(join(tree, 'new.ipynb'), 'source\n')
        // The clean filter drops the second line: git stores `source` and still reports the file
        // as unchanged. The other notebook has nothing to drop, is stored completely and isn't
        // named.
        put(join(tree, 'costs.ipynb'), 'source\noutput\n')
        inTree('add', '.')
        inTree('commit', '-qm', 'notebooks')
        repo.git('merge', '-q', 'velmora/fix')
      },
      'it holds costs.ipynb, of which git stores only a part',
    ],
    [
      'a new file that git was told not to show',
      () => {
        // A plain `git status` would now leave out the new file, so the check can't rely on the
        // person's configuration.
        repo.git('config', 'status.showUntrackedFiles', 'no')
        put(join(tree, 'new'))
      },
      'it holds uncommitted changes',
    ],
    [
      'an edit that git was told not to see',
      () => {
        // Git stops comparing this file with its index, so the edit below doesn't show up in a
        // plain status.
        inTree('update-index', '--assume-unchanged', 'package.json')
        put(join(tree, 'package.json'), '{"a":1}')
      },
      'it holds uncommitted changes',
    ],
    [
      'changes that git put aside for a rebase',
      () => {
        put(join(tree, 'package.json'), '{"a":1}')
        // The rebase stashes the edit and then stops, because `false` fails after the first
        // commit. The folder looks clean meanwhile, and the edit exists only in the state of the
        // rebase.
        shell('git rebase --autostash --exec false --root || true')
      },
      'it holds uncommitted changes',
    ],
    [
      'a commit without a branch',
      () => {
        inTree('switch', '-q', '--detach')
        inTree('commit', '-q', '--allow-empty', '-m', 'mine')
      },
      'it holds 1 commit that no other branch has',
    ],
    [
      'a repository among installed packages',
      () => shell('git init -q node_modules/fork'),
      'it holds node_modules/fork, a repository of its own',
    ],
  ])('%s', async (_, prepare, kept) => {
    prepare()
    expect(await remove()).toEqual({ kept, rest: null })
    // The worktree must be under its old name with nothing beside it, which also rules out a
    // folder left under a temporary name.
    expect([existsSync(join(tree, 'package.json')), siblings()]).toEqual([true, [basename(tree)]])
  })

  test.runIf(process.platform === 'linux')('a program that works there', async () => {
    const program = spawn('sleep', ['60'], { cwd: tree })
    await new Promise(started => program.once('spawn', started))
    expect((await remove()).kept).toBe('sleep works in it')
    program.kill()
  })
})

// Mounting in a namespace of its own needs root.
test.runIf(process.getuid?.() === 0 && process.platform === 'linux')(
  'a worktree that is mounted in a container is kept',
  async () => {
    // No working directory lies in the worktree here, since the shell goes to `/`. What ties it to
    // the worktree is a bind mount that exists only in its own mount namespace.
    const mount = `mkdir in && mount --bind ${quoteWord(tree)} in && echo up && cd / && sleep 60`
    const container = spawn('unshare', ['--mount', '--fork', '--kill-child', 'sh', '-c', mount], {
      cwd: outside,
    })
    // `echo up` runs only after the mount has succeeded, so this output means that it is in place.
    await once(container.stdout, 'data')
    expect((await remove()).kept).toContain('works in it')
    expect(existsSync(join(tree, 'package.json'))).toBe(true)
    container.kill('SIGKILL')
  },
)
test('is removed with its branch when everything exists elsewhere, such as files copied from the project', async () => {
  repo.write('.env', 'KEY=1')
  // The project has the same file with the same content, so nothing is lost with this copy.
  put(join(tree, '.env'), 'KEY=1')
  // Makes git's record of the worktree older than a day, because git then updates the path in it.
  const entry = entryOf(tree)
  utimesSync(join(entry, 'gitdir'), 1e9, 1e9)
  const { kept, rest } = await remove()
  expect([kept, siblings().length, existsSync(entry)]).toEqual([null, 1, false])
  expect(repo.git('branch', '--format=%(refname:short)')).toBe('main\n')
  await deleteTree(rest!)
  expect(siblings()).toEqual([])
})

test('goes with what builds and tests have left there', async () => {
  // Worktrees share this file with the project, so the rules apply there without a commit.
  repo.write('.git/info/exclude', 'cache\n__pycache__\n.venv\ntarget\ncoverage\nweb/dist\n')
  put(join(tree, 'Cargo.toml'))
  put(join(tree, 'web/package.json'), '{"scripts":{"build":"vite build"}}')
  inTree('add', '.')
  inTree('commit', '-qm', 'projects')
  repo.git('merge', '-q', 'velmora/fix')
  put(join(tree, 'cache/CACHEDIR.TAG'), 'Signature: 8a477f597d28d172789f06886806bc55\n# Made by a tool.\n')
  // Several of these folders have evidence of their origin in or beside them: pyvenv.cfg in .venv,
  // Cargo.toml beside target, and a build script beside web/dist.
  for (const path of ['.venv/pyvenv.cfg', 'a/__pycache__/a.pyc', 'coverage/a', 'target/a', 'web/dist/a.js'])
    put(join(tree, path))
  expect((await remove()).kept).toBeNull()
})

test("a worktree can be removed where a file has taken its folder's place", async () => {
  rmSync(dirname(tree), { recursive: true })
  // Looking up the worktree now fails with ENOTDIR instead of ENOENT, because its parent is a
  // file. Both have to count as a missing folder.
  writeFileSync(dirname(tree), '')
  expect(await remove()).toMatchObject({ kept: null })
  // Git marks an entry without its folder as prunable, so an entry left behind would show here.
  expect(repo.git('worktree', 'list')).not.toContain('prunable')
})

test('a list of copied files that a power cut has emptied is no obstacle', async () => {
  for (const name of ['orvo-copies', 'orvo-first-files']) writeFileSync(join(entryOf(tree), name), '')
  expect((await remove()).kept).toBeNull()
})

test('a worktree that is kept after the second check is intact for git', async () => {
  // Git rewrites a record this old with the path where it finds the worktree. If the check left a
  // temporary path there, git would list the worktree as prunable once it is back.
  utimesSync(join(entryOf(tree), 'gitdir'), 1e9, 1e9)
  const saved = { reason: 'somebody saved a file' }
  const look = async (place: string) => {
    repo.git('--git-dir', entryOf(tree), '--work-tree', place, 'status')
    return saved.reason
  }
  expect(await takeAway(tree, look)).toEqual(saved)
  expect(repo.git('worktree', 'list')).not.toContain('prunable')
})

describe('nothing outside the worktree is deleted', () => {
  // The byte 0xff in the second row isn't valid UTF-8, so a name that was decoded to a string no
  // longer leads to its folder. Folders with mode 555 refuse the deletion of their entries to
  // anyone but root until the mode is changed.
  test.each<[string, () => unknown]>([
    [
      'odd names',
      () => [' a', "it's", 'li\nne', '[id]', '-rf', '*'].forEach(name => put(join(tree, name, 'x'))),
    ],
    [
      'names that are no text',
      () => shell(`mkdir -p "$(printf 'd\\xff')/sub"; touch "$(printf 'd\\xff')/sub/f"`),
    ],
    ['pipes', () => shell('mkfifo pipe')],
    ['write-protected folders', () => shell('mkdir -p a/b; touch a/b/c; chmod 555 a/b a')],
    [
      'links that lead out',
      () => {
        // Links must be deleted and not followed: `out` leads to the treasure, and `loop` leads
        // back into the worktree again and again.
        symlinkSync(outside, join(tree, 'out'))
        symlinkSync(join(outside, 'treasure'), join(tree, 'file'))
        symlinkSync('.', join(tree, 'loop'))
      },
    ],
    ['a file with a second name', () => linkSync(join(outside, 'treasure'), join(tree, 'same'))],
  ])('%s', async (_, prepare) => {
    prepare()
    const { rest } = await remove(false)
    await deleteTree(rest!)
    // Reads the content because a hard link shares it: emptying the file in the worktree would
    // empty the treasure too.
    expect([siblings(), readFileSync(join(outside, 'treasure'), 'utf8')]).toEqual([[], 'gold'])
  })

  test('a link in the place of the worktree', async () => {
    rmSync(tree, { recursive: true })
    symlinkSync(outside, tree)
    await remove(false)
    // `existsSync` follows the link, so true means that both the link and its target are still
    // there.
    expect([existsSync(tree), readdirSync(outside)]).toEqual([true, ['treasure']])
  })
})

test('two removals at the same time leave a kept worktree registered in git', async () => {
  put(join(tree, '.env'))
  const request = { cwd: repo.cwd, path: tree, onlyIfSaved: true }
  const both = await Promise.all([diskTasks.removeWorktree(request), diskTasks.removeWorktree(request)])
  expect(both.map(({ kept }) => kept)).toEqual(Array(2).fill('it holds .env, which git ignores'))
  // Git can answer here only while its entry for the worktree exists. The answer is empty because
  // .env and node_modules are ignored.
  expect(inTree('status', '--porcelain')).toBe('')
})

test("a submodule without unsaved work doesn't keep a worktree", async () => {
  const other = new TestRepository()
  other.write('a', 'a')
  other.commit('first')
  // Git refuses by default to clone a submodule from a local path, so this one command allows it.
  inTree('-c', 'protocol.file.allow=always', 'submodule', 'add', other.cwd, 'part')
  inTree('commit', '-qam', 'with a part')
  repo.git('merge', '-q', 'velmora/fix')
  put(join(tree, 'part/new'))
  expect((await remove()).kept).toBe('it holds new files in the submodule part (new)')
  rmSync(join(tree, 'part/new'))
  expect((await remove()).kept).toBe(null)
  await other.remove()
})

test('after a crash a worktree is either complete or gone', async () => {
  // The first removal is interrupted before the folder is given up, and the worktree stays. The second is interrupted after that,
  // and the rest is deleted later.
  await takeAway(tree, () => Promise.reject(new Error('cut'))).catch(() => {})
  expect(siblings()).toEqual([basename(tree)])
  const { rest } = await remove()
  // Asked about a neighbour, it must leave the rest of this worktree alone.
  await settleRemoval({ path: join(dirname(tree), 'other') })
  expect(existsSync(rest!)).toBe(true)
  await settleRemoval({ path: tree })
  expect(siblings()).toEqual([])
})

test('commits that only the reflog of a removed worktree had can still be found', async () => {
  put(join(tree, 'draft'), 'x')
  inTree('add', '.')
  inTree('commit', '-qm', 'a draft')
  // From here on no branch contains the draft, and only reflogs lead to it. The removal deletes
  // those of the worktree.
  inTree('reset', '-q', '--hard', 'HEAD~1')
  expect(await remove()).toMatchObject({ kept: null })
  // Prunes unreachable commits at once, so the draft survives only if something still refers to
  // it.
  repo.git('gc', '--quiet', '--prune=now')
  // The newest entry comes first. The draft was noted before the project's HEAD, so that the ref
  // ends at `first`.
  expect(repo.git('log', '--walk-reflogs', '--format=%s', 'refs/orvo/left')).toBe('first\na draft\n')
  // A push of all refs would publish what the ref itself names.
  expect(repo.git('log', '--format=%s', 'refs/orvo/left')).toBe('first\n')
})
