import { KnownError } from '@shared/errors.ts'
import { expect, test } from 'vitest'
import { FakeBackend } from '../app/fake-adapter.ts'

test('a project shows its branch once the person has trusted it, whatever has asked them', async () => {
  const backend = new FakeBackend()
  backend.addProject('/料理')
  let isTrusted = false
  backend.answers.get_git_repo_snapshot = () =>
    isTrusted
      ? { summary: { branch: 'main' }, recentCommits: [] }
      : Promise.reject(new KnownError('Not trusted yet', 'untrusted'))
  const store = await backend.openPage()
  await store.init()
  await expect.poll(() => store.state.git.readFailures['id:/料理']?.reason).toBe('untrusted')
  isTrusted = true
  // The question was asked by a script, so no view of git has had a part in it.
  backend.emit('git:trust-questions', { questions: [] })
  await expect.poll(() => store.getGitRepoSnapshot('id:/料理')?.summary.branch).toBe('main')
  expect(store.state.git.readFailures).toEqual({})
})
