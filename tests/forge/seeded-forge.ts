import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { execFile } from 'node:child_process'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { GitHubForge } from './github/github-forge.ts'
import type { Pull, Repository } from './github/records.ts'
import { SampleFolder } from './sample-repository.ts'

const run = promisify(execFile)

const WORDS =
  'Why is this *changed* here? See `line 6`, and https://example.test.\n\n```ts\nconst answer = 42\n```'

/** Adds threads with two comments each to the lines that "feature" changes. */
async function talkMuch(forge: GitHubForge, repo: Repository, pull: Pull, comments: number): Promise<void> {
  const head = pull.headSha
  const baseCommit = await repo.git.mergeBase('main', head)
  for (let i = 0; i < comments / 2; i++) {
    const file = i % 300
    const thread = {
      nodeId: `PRRT_${forge.newId()}`,
      path: `src/part-${file % 20}/file-${file}.txt`,
      line: 6 + 10 * (Math.floor(i / 300) % 5),
      side: 'RIGHT' as const,
      commitId: head,
      baseCommit,
      resolved: i % 4 === 0,
      comments: [],
    }
    pull.threads.push(thread)
    forge.nodes.set(thread.nodeId, { kind: 'thread', repo, pull, thread })
    forge.addReply(repo, pull, thread, i % 3 ? 'ann' : 'carol', i % 5 ? `Comment ${i + 1}` : WORDS)
    forge.addReply(repo, pull, thread, 'bob', 'I see.')
  }
}

export interface SeededForge {
  forge: GitHubForge
  sample: SampleFolder
  /** Bob's checkout of his fork "bob/app" (`origin`), which also has the original "acme/app" (`upstream`), as guides advise. */
  app: string
  /** Bob's checkout of "acme/busy", which has no fork. */
  busy: string
  /** Folder with a command-line client in which Bob is signed in. Its file "gh-user" contains the login. */
  bin: string
}

/**
 * Creates a forge with the small repository "acme/app" and Bob's fork of it. `large` adds many files and comments, and many pull
 * requests in "acme/busy".
 */
export async function seedForge({ large = false, port = 0 } = {}): Promise<SeededForge> {
  const sample = new SampleFolder()
  sample.makeRepository('acme/app', large ? 300 : 0)
  sample.makeRepository('acme/busy')
  const forge = await new GitHubForge(sample.root).listen(port)
  for (const login of ['ann', 'bob', 'carol']) forge.addPerson(login)
  const people = ['ann', 'bob', 'carol']
  const issues = new Map([[7, { title: 'Numbers are hard to read', state: 'OPEN' }]])
  const repo = forge.addRepository('acme/app', { people, issues })
  const pull = await forge.openPull(repo, {
    title: 'Say twenty in words',
    body: 'Closes #7\n\nNumbers are **hard** to read.',
    base: 'main',
    head: 'feature',
    author: 'ann',
  })
  pull.reviewers = ['bob', 'carol']
  pull.labels = ['ready']
  repo.checks.set(pull.headSha, [
    {
      id: forge.newId(),
      name: 'build',
      status: 'COMPLETED',
      conclusion: 'SUCCESS',
      required: true,
      runId: 81,
    },
    {
      id: forge.newId(),
      name: 'test',
      status: 'COMPLETED',
      conclusion: 'FAILURE',
      required: false,
      runId: 81,
    },
    { id: forge.newId(), name: 'spelling', status: 'COMPLETED', conclusion: 'SUCCESS', required: false },
  ])
  forge.addComment(repo, pull, 'ann', 'Bob, would you have a look?')
  await forge.addThread(repo, pull, 'carol', { path: 'app.txt', line: 20, body: 'Why in words?' })
  await forge.openPull(repo, { title: 'Shout', base: 'main', head: 'rival', author: 'bob', draft: true })
  if (large) await talkMuch(forge, repo, pull, 500)

  const busy = forge.addRepository('acme/busy', { people })
  const headSha = (await busy.git.shaOf('refs/heads/small'))!
  for (let i = 1; i <= (large ? 1000 : 3); i++) {
    const author = people[i % 3]!
    const one = await forge.openPull(
      busy,
      { title: `Change ${i}`, base: 'main', head: 'small', author },
      false,
    )
    Object.assign(one, { headSha, updatedAt: new Date(1.76e12 + i * 6e5).toISOString().replace('.000', '') })
    if (author !== 'bob' && i % 50 === 0) one.reviewers = ['bob']
    if (i % 70 === 0) one.assignees = ['bob']
  }

  sample.forkRepository('acme/app', 'bob/app')
  forge.addRepository('bob/app', { parent: repo })
  const app = await sample.clone(forge.base, 'bob/app', 'app')
  await run('git', ['-C', app, 'remote', 'add', '--fetch', 'upstream', `${forge.base}/acme/app.git`])

  const bin = join(sample.root, 'bin')
  mkdirSync(bin)
  writeFileSync(
    join(bin, 'gh'),
    `#!/bin/sh
case "$*" in
  "auth token"*) echo "token-of-$(cat "$0-user")" ;;
  "auth status"*) printf 'github.com\\n  Logged in to github.com account bob (oauth_token)\\n' ;;
  *) exit 1 ;;
esac
`,
  )
  chmodSync(join(bin, 'gh'), 0o755)
  writeFileSync(join(bin, 'gh-user'), 'bob')
  return {
    forge,
    sample,
    app,
    busy: await sample.clone(forge.base, 'acme/busy', 'busy'),
    bin,
  }
}
