/*
 * Drives a store on a fake backend to check when taking one side of a conflict asks first. The
 * confirmation dialog is replaced by a function that records each title and gives a preset answer.
 */
import { expect, test } from 'vitest'
import { FakeBackend } from '../app/fake-adapter.ts'

test('one side of a conflict replaces a file that was edited since only after a question', async () => {
  const backend = new FakeBackend()
  backend.addProject('/shop')
  const store = await backend.openPage()
  await store.init()
  const { setConfirmationPresenter } = await import('../app/confirmation.ts')
  const asked: string[] = []
  let answer = false
  setConfirmationPresenter(async ({ title }) => (asked.push(title), answer))
  const resolved: unknown[] = []
  let isEdited = true
  Object.assign(backend.answers, {
    get_git_conflict_file: () => ({ path: 'logo.png', binary: true, worktreeText: null, isEdited }),
    resolve_git_conflict_file: ({ resolution }: { resolution: unknown }) => (resolved.push(resolution), {}),
  })
  // Opens the file anew for each attempt, because a successful resolution also closes the editor.
  const takeOurs = async () => {
    await store.openGitConflictEditor('id:/shop', '/shop', 'logo.png')
    return await store.resolveGitConflictFile({ kind: 'side', side: 'ours' })
  }
  expect([await takeOurs(), resolved.length, asked]).toEqual([false, 0, ['Replace what is in logo.png?']])
  answer = true
  expect([await takeOurs(), resolved.length, asked.length]).toEqual([true, 1, 2])
  // For an unedited file no question is asked: the resolutions go from 1 to 2, while the questions
  // stay at 2.
  isEdited = false
  expect([await takeOurs(), resolved.length, asked.length]).toEqual([true, 2, 2])
})
