import { expect, test } from 'vitest'
import { FakeBackend } from '../app/fake-adapter.ts'

test('the dialog of a tag waits for no remote, nor does a late answer close the next one', async () => {
  const backend = new FakeBackend()
  Object.assign(backend.answers, {
    create_git_tag: () => [],
    push_git_tag: () => [],
    get_git_repo_snapshot: () => null,
  })
  backend.addProject('/shop')
  const store = await backend.openPage()
  await store.init()
  const open = (sha: string) => store.openGitTagDialog('id:/shop', { sha, shortSha: sha })
  open('a1')
  const release = backend.hold('push_git_tag')
  const submitted = store.submitGitTagDialog({ name: 'v1', push: true })
  await expect.poll(() => backend.countCalls('push_git_tag')).toBe(1)
  expect(store.state.git.tagDialog.open).toBe(false)
  open('b2')
  release()
  expect(await submitted).toEqual({ isPushed: true })
  expect(store.state.git.tagDialog).toMatchObject({ open: true, sha: 'b2' })
})
