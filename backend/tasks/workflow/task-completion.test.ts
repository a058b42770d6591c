/*
 * Runs TaskCompletion against hand-made records, places and settings, with gitClient.run replaced,
 * so no git command is executed. Both tests cover a check that has to stop an automatic step: one
 * looks again for the person's own changes just before a commit, the other holds back completion
 * while the preview carries a warning. The stubs contain little more than what these paths read,
 * so a new call on them in TaskCompletion can fail here first.
 */
import { expect, test, vi } from 'vitest'
import { gitClient } from '../../git/git-client.ts'
import { TaskCompletion } from './task-completion.ts'

test('lines that the person writes while an agent words the commit message are not committed', async () => {
  // One result serves both git reads: a nonzero files count leads on to the digest, and the other
  // fields are there for the prompt.
  const git = vi
    .spyOn(gitClient, 'run')
    .mockResolvedValue({ files: 1, text: 'notes', recentSubjects: [] } as never)
  const shared: string[] = []
  const task = { projectId: 'shop', workflow: { threads: { implementation: ['thread'] } } }
  const work = {
    changedFiles: () => ['/shop/notes'],
    // Returns a copy at each call, so the check before ask sees no files and the one after it sees
    // /shop/notes.
    findSharedFiles: () => Promise.resolve([...shared]),
    ask() {
      shared.push('/shop/notes')
      return Promise.resolve('Write notes')
    },
  }
  const completion = new TaskCompletion(
    { get: () => task } as never,
    { rootOf: () => '/shop' } as never,
    work as never,
    () => ({ effective: { commitReference: { value: 'none' } } }) as never,
    () => ({}),
  )
  await expect(completion.commitChanges('task')).rejects.toThrow('notes also holds changes')
  // The list ends before commitFiles, which proves that the refusal came ahead of the commit.
  expect(git.mock.calls.map(([name]) => name)).toEqual(['readTaskWork', 'readChangeDigest'])
})

test('an approval completes a task only if no unpublished commits of its base branch would be published as well', async () => {
  let unpublished: string | null = '1 commit of redesign'
  const found = { files: 1, commits: 1, paths: [], targetBranch: 'redesign' }
  const answer = (name: string) => (name === 'describeUnpublished' ? unpublished : found) as never
  vi.spyOn(gitClient, 'run').mockImplementation(name => Promise.resolve(answer(name)))
  // The state is approved already, so approve records no event and the records stub needs no edit.
  const task = {
    title: 'Wave',
    envId: 'wt:/',
    facts: {},
    status: 'humanReview',
    overrides: { postCompletionAction: 'createBranch' },
    workflow: { threads: { implementation: ['thread'] }, completion: { state: 'approved' } },
  }
  const values: Record<string, unknown> = { branchPush: 'push', autoCompleteOnApproval: true }
  // Settings missing from values read as undefined instead of throwing.
  const effective = new Proxy({}, { get: (_, name: string) => ({ value: values[name] }) })
  const completion = new TaskCompletion(
    { get: () => task } as never,
    {
      rootOf: () => '/',
      requireRoot: () => Promise.resolve(),
      worktreeOf: () => '/',
      findLoss: () => null,
      findOrigin: () => 'redesign',
      explainLostWork: () => null,
    } as never,
    { changedFiles: () => [] } as never,
    () => ({ effective, inherited: {}, sizes: {} }) as never,
    () => ({}),
  )
  const complete = vi.spyOn(completion, 'complete').mockResolvedValue(task as never)
  await completion.approve('task')
  expect(complete).not.toHaveBeenCalled()
  unpublished = null
  await completion.approve('task')
  expect(complete).toHaveBeenCalledOnce()
})
