import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { defineComponent, h, nextTick } from 'vue'
import { FakeBackend } from '@/store/app/fake-adapter.ts'

let written = { title: 'Add taps', body: 'First draft.' }
vi.mock('@/store/pull-requests/describe-pull-request.ts', () => ({
  generatePullRequestDescription: () => Promise.resolve(written),
}))
const backend = new FakeBackend()
backend.addProject('/shop')
backend.answers.get_git_branch_merge_preview = () => null
const page = await backend.openPage()
await page.init()
const { installToastQueue } = await import('@/platform/toast-queue.ts')
const { usePullRequestCreateForm } = await import('./usePullRequestCreateForm.ts')

test("an agent's draft takes the place of its last one, never of what the person wrote or is writing", async () => {
  let form!: ReturnType<typeof usePullRequestCreateForm>
  const View = defineComponent(() => {
    form = usePullRequestCreateForm()
    return () => h('i')
  })
  mount(View, { global: { plugins: [{ install: installToastQueue }] } })
  Object.assign(page.state.pullRequests.createModal, { open: true, projectId: 'id:/shop', cwd: '/shop' })
  await nextTick()
  const { edit, draftWithAi, fields } = form
  edit({ base: 'main', head: 'taps', body: 'My line ' })
  fields.title = 'taps'
  await draftWithAi(() => true)
  expect(fields).toMatchObject({ title: 'taps', body: 'First draft.\n\nMy line ' })
  written = { title: 'Add more taps', body: 'Second draft.' }
  await draftWithAi(() => false)
  expect(fields).toMatchObject({ title: 'Add more taps', body: 'Second draft.\n\nMy line ' })
  edit({ title: 'Mine' })
  await draftWithAi(() => false)
  expect(fields.title).toBe('Mine')
})
