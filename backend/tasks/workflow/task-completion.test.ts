import { expect, test, vi } from 'vitest'
import { gitClient } from '../../git/git-client.ts'
import { TaskCompletion } from './task-completion.ts'

test('lines that the person writes while an agent words the commit message are not committed', async () => {
  const git = vi.spyOn(gitClient, 'run').mockResolvedValue({ text: 'notes', recentSubjects: [] } as never)
  const shared: string[] = []
  const task = { projectId: 'shop', workflow: { threads: { implementation: ['thread'] } } }
  const work = {
    changedFiles: () => ['/shop/notes'],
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
  expect(git.mock.calls.map(([name]) => name)).toEqual(['readChangeDigest'])
})
