import { execFileSync } from 'node:child_process'
import { chmodSync, existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest'
import { quoteWord } from '@system/shells.ts'
import type { Backend, Service } from '../service.ts'
import { checkoutCommit, createBranch } from './branches.ts'
import { switchTo } from './check-out.ts'
import { cloneRepository } from './clone-repository.ts'
import { createTrustQuestions } from './trust-questions.ts'
import { runGit } from './run-git.ts'
import { cherryPickCommit, mergeBranch, rebaseBranch } from './run-operation.ts'
import { TestRepository } from './test-repository.ts'
import { askAboutFilesBy, requireTrustedFiles } from './trust.ts'
import { addWorktree } from './worktrees/worktrees.ts'

let repo: TestRepository
let cwd: string
let asked: (string | null)[]
let isAllowed: boolean
const at = (name: string) => join(repo.folder, name)

/** Receives a branch with one commit, and the settings that a program writes when it checks out a pull request. */
function receive(settings: Record<string, string>): string {
  repo.write('theirs', '')
  const tip = repo.receive('refs/heads/fix')
  for (const [name, value] of Object.entries(settings)) repo.git('config', `branch.fix.${name}`, value)
  repo.git('switch', '-q', 'fix')
  return tip
}
const GH = { remote: 'origin', merge: 'refs/pull/12/head' }
beforeEach(async () => {
  repo = new TestRepository()
  cwd = repo.cwd
  repo.commit('first')
  repo.git('remote', 'add', 'origin', 'git@example.com:acme/shop.git')
  asked = []
  isAllowed = true
  askAboutFilesBy(async ({ fork, runsHooks, start }) => {
    // Nothing runs in these folders that would take up files as soon as they are checked out.
    if (start !== undefined && !runsHooks) return null
    asked.push(fork)
    return isAllowed
  })
  // The yes to the repository is for all that it has now.
  await requireTrustedFiles(cwd)
})
afterEach(() => repo.remove())

const FORK = { remote: 'https://example.com/alice/shop.git', merge: 'refs/heads/fix' }
const ALICE = 'the branch fix from alice/shop'
const track = (ref: string, ...name: string[]) => {
  repo.write('theirs', '')
  repo.receive(`refs/remotes/${ref}`)
  repo.git('switch', '-q', ...name, '--track', ref)
}
const addAlice = () => repo.git('remote', 'add', 'alice', 'https://example.com/alice/shop')
test.each<[string, () => unknown, string[]]>([
  ['a pull request that `gh` has checked out', () => receive(GH), ['pull request #12']],
  ['a merge request', () => receive({ ...GH, merge: 'refs/merge-requests/7/head' }), ['pull request #7']],
  ["a fork's branch that maintainers may change", () => receive(FORK), [ALICE]],
  [
    'a pull request that Orvo has checked out',
    () => receive({ ...GH, orvorequest: 'pull request #12 from alice/shop' }),
    ['pull request #12 from alice/shop'],
  ],
  [
    'a branch of a remote that some program has added for a fork',
    // Orvo gives a branch another name if there is one of the same name.
    () => (addAlice(), track('alice/fix', '-c', 'pull-12')),
    [ALICE],
  ],
  [
    'a pull request that is fetched like a branch',
    () => {
      repo.git('config', '--add', 'remote.origin.fetch', '+refs/pull/*/head:refs/remotes/origin/pr/*')
      track('origin/pr/12', '-c', 'fix')
    },
    ['pull request #12'],
  ],
  ['a branch that was fetched by hand', () => receive({}), ['the branch fix']],
  [
    'an earlier commit of a pull request',
    () => (receive(GH), repo.git('switch', '-q', '--detach', 'fix')),
    ['pull request #12'],
  ],
  [
    'a commit upon it without a branch',
    () => (receive(GH), repo.git('switch', '-q', '--detach', 'fix'), repo.commit('mine')),
    ['pull request #12'],
  ],
  [
    'its branch during a rebase',
    () => {
      receive(GH)
      repo.git('-c', 'sequence.editor=echo break >', 'rebase', '-q', '-i', 'main')
      expect(repo.git('branch', '--show-current')).toBe('')
    },
    ['pull request #12'],
  ],
  [
    'its branch after a rebase that has made all commits anew',
    () => {
      receive(GH)
      repo.git('rebase', '-q', '--force', 'main')
      repo.git('commit', '-q', '--amend', '-m', 'mine')
    },
    ['pull request #12'],
  ],
  [
    'a branch that was made from it',
    async () => {
      receive(GH)
      await createBranch({ cwd, name: 'more', startPoint: null, checkout: true })
      expect(asked).toEqual([])
    },
    ['pull request #12'],
  ],
  ["a colleague's branch", () => track('origin/fix'), []],
  [
    "a colleague's branch that was deleted at the remote since",
    async () => {
      track('origin/fix')
      await runGit(cwd, ['status'])
      repo.git('update-ref', '-d', 'refs/remotes/origin/fix')
      repo.commit('mine')
    },
    [],
  ],
  [
    'its commit after it was merged at the remote',
    () => repo.git('update-ref', 'refs/remotes/origin/main', receive(GH)),
    [],
  ],
  [
    'what was committed, amended, rebased and merged here',
    () => {
      for (const name of ['one', 'two']) {
        repo.git('switch', '-q', '-c', name, 'main')
        repo.write(name, '')
        repo.commit(name)
      }
      repo.git('commit', '-q', '--amend', '-m', 'better')
      repo.git('rebase', '-q', 'one')
      repo.git('switch', '-q', '-c', 'three', 'main')
      repo.commit('three')
      repo.git('pull', '-q', '--rebase', '.', 'two')
      repo.git('switch', '-q', 'main')
      repo.git('merge', '-q', '--no-ff', 'three')
    },
    [],
  ],
])('before files run, the person is asked only about those of others: %s', async (_, move, told) => {
  await move()
  await requireTrustedFiles(cwd)
  expect(asked).toEqual(told)
})

test('programs start in a worktree whose repository is gone, after one yes', async () => {
  repo.git('worktree', 'add', '-q', '../tree')
  rmSync(join(cwd, '.git'), { recursive: true })
  await requireTrustedFiles(at('tree'))
  await requireTrustedFiles(at('tree'))
  expect(asked).toEqual([null])
})

test('the person is asked about each pull request that is fetched by hand into the same branch', async () => {
  repo.git('clone', '-q', '--bare', '.', '../origin')
  repo.git('config', `url.${at('origin')}.insteadOf`, 'git@example.com:acme/shop.git')
  for (const number of [12, 13]) {
    repo.write(`theirs-${number}`, '')
    const tip = repo.receive('refs/theirs')
    repo.git('push', '-q', 'origin', `${tip}:refs/pull/${number}/head`)
    repo.git('fetch', '-q', '--force', 'origin', `pull/${number}/head:review`)
    repo.git('switch', '-q', 'review')
    await requireTrustedFiles(cwd)
    await requireTrustedFiles(cwd)
    repo.git('switch', '-q', 'main')
  }
  expect(asked).toEqual(['pull request #12', 'pull request #13'])
})

test("a yes isn't for the files that another program checks out while the question is open", async () => {
  addAlice()
  for (const name of ['one', 'two']) {
    repo.write(name, '')
    repo.receive(`refs/remotes/alice/${name}`)
  }
  repo.git('switch', '-q', '--track', 'alice/one')
  askAboutFilesBy(async ({ fork }) => {
    if (asked.push(fork) === 1) repo.git('switch', '-q', '--track', 'alice/two')
    return true
  })
  await requireTrustedFiles(cwd)
  expect(asked).toEqual(['one', 'two'].map(name => `the branch ${name} from alice/shop`))
})

test('one yes is for all checkouts of a pull request, and a no is asked about again', async () => {
  receive(GH)
  repo.git('switch', '-q', 'main')
  await requireTrustedFiles(cwd)
  expect(asked).toEqual([])
  const { path } = await addWorktree({ cwd, parent: at('trees'), name: 'own', start: 'fix' })
  repo.git('switch', '-q', 'fix')
  isAllowed = false
  await expect(requireTrustedFiles(cwd)).rejects.toThrow("you don't trust pull request #12")
  isAllowed = true
  await Promise.all([cwd, path, path].map(folder => requireTrustedFiles(folder)))
  expect(asked).toHaveLength(2)
})

test('a pull request is checked out without its hooks, and a commit asks before it runs them', async () => {
  receive(GH)
  for (const name of ['post-checkout', 'post-index-change', 'pre-commit', 'reference-transaction']) {
    repo.write(`hooks/${name}`, `#!/bin/sh\necho ${name} >> ${quoteWord(at('ran'))}\n`)
    chmodSync(join(cwd, 'hooks', name), 0o755)
  }
  repo.commit('hooks')
  repo.git('switch', '-q', 'main')
  repo.git('config', 'core.hooksPath', 'hooks')
  const readRan = () => (existsSync(at('ran')) ? readFileSync(at('ran'), 'utf8') : '')

  await switchTo(cwd, 'fix')
  await addWorktree({ cwd, parent: at('trees'), name: 'own', start: 'fix' })
  expect([readRan(), asked]).toEqual(['', []])
  repo.write('mine', '')
  isAllowed = false
  const commit = () => runGit(cwd, ['commit', '--quiet', '--message', 'Mine'])
  await runGit(cwd, ['add', 'mine'])
  await expect(commit()).rejects.toMatchObject({ reason: 'stopped' })
  expect([readRan(), asked]).toEqual(['', ['pull request #12']])
  isAllowed = true
  await commit()
  expect(readRan()).toContain('pre-commit')
})

test.each<[string, (tip: string) => Promise<unknown>]>([
  ['checkout', () => switchTo(cwd, 'fix')],
  ['reset', sha => runGit(cwd, ['reset', '--quiet', '--hard', sha])],
])(
  "a %s of a pull request's files runs none of its programs, and neither does a look at them",
  async (_, run) => {
    for (const name of ['clean', 'post-checkout', 'post-index-change', 'reference-transaction']) {
      repo.write(`tools/${name}`, `#!/bin/sh\necho ${name} >> ${quoteWord(at('ran'))}\n`)
      chmodSync(join(cwd, 'tools', name), 0o755)
    }
    repo.write('.gitattributes', '*.1 filter=plain diff=plain\n*.2 filter=own\n*.3 filter=lfs\n')
    for (const name of ['a.1', 'a.2', 'a.3']) repo.write(name, 'a\n')
    const tip = receive(GH)
    repo.git('switch', '-q', 'main')
    repo.git('config', 'core.hooksPath', 'tools')
    for (const [name, command] of Object.entries({
      plain: './tools/clean',
      own: './tools/clean',
      lfs: 'tr a b',
    }))
      repo.git('config', `filter.${name}.${name === 'own' ? 'process' : 'smudge'}`, command)
    repo.git('config', 'filter.own.required', 'true')
    repo.git('config', 'diff.plain.textconv', './tools/clean')
    await run(tip)
    expect(await runGit(cwd, ['blame', '--porcelain', 'a.1'])).toContain('\ta\n')
    expect([existsSync(at('ran')), asked]).toEqual([false, []])
    expect(['a.1', 'a.2', 'a.3'].map(name => readFileSync(join(cwd, name), 'utf8'))).toEqual([
      'a\n',
      'a\n',
      'b\n',
    ])
  },
)

test.each<[string, (tip: string) => Promise<unknown>]>([
  ['merge', () => mergeBranch({ cwd, branch: 'main', name: 'fix', noFf: false })],
  ['rebase', () => rebaseBranch({ cwd, branch: 'main', onto: 'fix' })],
  ['cherry-pick', sha => cherryPickCommit({ cwd, branch: 'main', sha })],
])('a %s of a pull request asks before it runs the hooks that come with it', async (_, run) => {
  receive(GH)
  repo.git('config', 'core.hooksPath', 'hooks')
  for (const name of ['post-merge', 'post-checkout', 'post-commit']) {
    repo.write(`hooks/${name}`, `#!/bin/sh\necho ${name} >> ${quoteWord(at('ran'))}\n`)
    chmodSync(join(cwd, 'hooks', name), 0o755)
  }
  const tip = repo.commit('hooks')
  repo.git('-c', 'core.hooksPath=/dev/null', 'switch', '-q', 'main')
  repo.commit('mine')
  rmSync(at('ran'), { force: true })
  isAllowed = false
  await expect(run(tip)).rejects.toThrow("you don't trust pull request #12")
  expect([existsSync(at('ran')), asked]).toEqual([false, ['pull request #12']])
  isAllowed = true
  await run(tip)
  expect(existsSync(at('ran'))).toBe(true)
})

test('a question that is open when Orvo ends keeps nothing waiting', async () => {
  receive(GH)
  let starts: Promise<string | void> | undefined
  const questions = await new Promise<Service>(asked => {
    const made = createTrustQuestions(
      { emit: () => asked(made), database: { documents: { list: () => [] } } } as unknown as Backend,
      { isAtWorkIn: () => false, noteTrusted() {} },
    )
    starts = requireTrustedFiles(cwd).catch((error: Error) => error.message)
  })
  await questions.close?.()
  expect(await starts).toContain('Nothing was started')
  await expect(requireTrustedFiles(cwd)).rejects.toThrow('Nothing was started')
})

test('the files of a submodule are trusted with those of the pull request that names it', async () => {
  receive(GH)
  const library = new TestRepository()
  onTestFinished(() => library.remove())
  library.commit('first')
  repo.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', library.cwd, 'library')
  for (const folder of [join(cwd, 'library'), cwd]) await requireTrustedFiles(folder)
  expect(asked).toEqual(['pull request #12'])
})

test('a commit of a pull request asks also if none of its branches is here', async () => {
  const tip = receive({})
  repo.git('switch', '-q', 'main')
  repo.git('update-ref', 'refs/orvo/pull/12', tip)
  repo.git('branch', '-q', '-D', 'fix')
  await checkoutCommit({ cwd, sha: tip })
  repo.commit('mine')
  await requireTrustedFiles(cwd)
  expect(asked).toEqual(['pull request #12'])
})

/** Steps of an ordinary week. Each names the folder in which the person then works in Orvo. */
const WEEK: [string, string][] = [
  ['shop', 'cd shop; add mine; git push -q'],
  [
    'shop',
    `cd shop; git switch -qc feature; add feature; git push -qu origin feature
     cd ../ben; git pull -q; git merge -q --squash origin/feature; git commit -qm squashed; git push -q origin main :feature
     cd ../shop; git fetch -qp`,
  ],
  ['shop', 'cd shop; git switch -q main; git pull -q; git branch -qD feature'],
  [
    'shop',
    'cd ben; git switch -qc beta; add beta; git push -q origin beta; cd ../shop; git fetch -q; git switch -q beta',
  ],
  ['shop', 'cd ben; git push -q origin :beta; cd ../shop; git fetch -qp; add answer'],
  ['agent', 'cd shop; git switch -q main; git worktree add -q -b agent ../agent; cd ../agent; add agent'],
  ['shop', 'cd shop; git merge -q agent; git worktree remove ../agent; git branch -qd agent'],
  [
    'shop',
    `cd shop; git switch -qc tidy; add a; add b; git commit -q --allow-empty --fixup HEAD~1
     git -c sequence.editor=true rebase -qi --autosquash main; git revert --no-edit HEAD; git commit -q --amend -m better`,
  ],
  ['shop', 'cd shop; echo more >> a; git stash -q; git stash pop -q; git commit -qam more'],
  [
    'shop',
    'cd shop; git switch -q main; git merge -q --no-ff -m merged tidy; git tag v1; git switch -q --detach v1',
  ],
  [
    'shop',
    `cd mallory; git switch -qc fix; add theirs; git push -q origin HEAD:refs/pull/12/head
     cd ../shop; git fetch -q origin pull/12/head:fix; git config branch.fix.remote origin
     git config branch.fix.merge refs/pull/12/head; git switch -q fix`,
  ],
  ['shop', 'cd shop; git switch -q main'],
  [
    'shop',
    `cd mallory; add theirs2; git push -q origin HEAD:refs/pull/12/head
     cd ../shop; git switch -q fix; git fetch -q origin pull/12/head; git reset -q --hard FETCH_HEAD`,
  ],
  ['shop', 'cd shop; git switch -q main; git merge -q --no-edit fix; git push -q'],
]
test('in an ordinary week, the person is asked once about a clone, and once about a stranger', async () => {
  const run = (script: string) =>
    execFileSync('sh', ['-ec', `add() { echo 1 > $1; git add .; git commit -qm $1; }; ${script}`], {
      cwd: repo.folder,
      stdio: 'pipe',
      env: { ...process.env, GIT_CONFIG_GLOBAL: at('settings') },
    })
  writeFileSync(at('settings'), '[user]\nname=Ada\nemail=ada@example.com\n[pull]\nrebase=false\n')
  repo.write('README.md', '')
  repo.commit('second')
  run('git clone -q --bare repo shop.git; for name in ben mallory; do git clone -q shop.git $name; done')
  await cloneRepository({ url: at('shop.git'), parentDir: repo.folder })
  const found: (string | null)[][] = []
  for (const [folder, script] of WEEK) {
    run(script)
    asked = []
    await requireTrustedFiles(at(folder))
    found.push(asked)
  }
  expect(found).toEqual(
    WEEK.map((_, step) => (step === 0 ? [null] : step === 10 ? ['pull request #12'] : [])),
  )
})
