import { afterEach, beforeEach, expect, test } from 'vitest'
import { TestRepository } from '../test-repository.ts'
import { readBranchDigest, readChangeDigest } from './change-digest.ts'

let repo: TestRepository
beforeEach(() => {
  repo = new TestRepository()
  repo.write('.env.local', 'KEY=before')
  repo.write('index.js', 'before')
  repo.commit('first')
})
afterEach(() => repo.remove())

test.each([
  ['new and changed', []],
  ['staged', ['add', '--all']],
])('the agent that writes a commit message gets no keys from %s files', async (_, stage) => {
  for (const path of ['.env', '.env.local', 'certs/my site.pem']) repo.write(path, 'KEY=hidden')
  for (const path of ['.env.example', 'index.js']) repo.write(path, `text of ${path}`)
  if (stage.length) repo.git(...stage)
  const { text } = (await readChangeDigest({ cwd: repo.cwd }))!
  expect(text).not.toContain('KEY=')
  for (const part of ['.env.local', 'my site.pem', 'text of .env.example', 'text of index.js'])
    expect(text).toContain(part)
})

test("an agent that can't run git gets a branch's changes, committed or not", async () => {
  repo.git('switch', '-q', '-c', 'work')
  repo.write('index.js', 'committed')
  repo.commit('second')
  repo.write('index.js', 'written')
  repo.write('new.js', 'added')
  const digest = (await readBranchDigest({ cwd: repo.cwd }))!
  for (const part of ['second (HEAD -> work)', '-before', '+written', 'New file new.js:\nadded'])
    expect(digest).toContain(part)
})
