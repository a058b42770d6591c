/*
 * Mounts the form for naming a worktree with a fake backend and replaces the store methods it
 * calls with mocks. The first test keeps a creation pending while the form's tab changes and the
 * form goes away; the second presses outside the form, both in a list and in a dialog.
 */
import type { GitLinkedWorktree } from '@shared/contract/git.ts'
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { FakeBackend } from '@/store/app/fake-adapter.ts'

test('a new worktree is opened in the tab where it was named, and an unmounted form doesn’t call onClose', async () => {
  const backend = new FakeBackend()
  backend.addProject('/shop')
  const store = await backend.openPage()
  await store.init()
  const { installToastQueue } = await import('@/platform/toast-queue.ts')
  const { default: EnvNameForm } = await import('./EnvNameForm.vue')
  let finish = (_: string) => {}
  // The executor runs at once, so finish already resolves this promise when it is called further
  // down. Until then the creation stays pending.
  const made = new Promise<string>(resolve => (finish = resolve))
  const enterNewEnv = vi.fn<() => Promise<string>>(() => made)
  Object.assign(store, { enterNewEnv })
  const onClose = vi.fn<() => void>()
  const form = mount(EnvNameForm, {
    props: { tabId: 'first', naming: { projectId: 'id:/shop', worktree: null }, onClose },
    global: { plugins: [{ install: installToastQueue }] },
  })
  await form.get('button[aria-label="Create worktree"]').trigger('click')
  // Changes the tab while the creation is pending. The expected call below still names the first
  // tab.
  await form.setProps({ tabId: 'second' })
  form.unmount()
  finish('wt:/trees/new')
  await flushPromises()
  expect(enterNewEnv).toHaveBeenCalledWith('first', 'id:/shop', expect.any(Function))
  expect(onClose).not.toHaveBeenCalled()
})

test.each([
  { place: 'a list', inDialog: false, renames: true },
  // In a dialog, the person may have pressed its close button, which must not rename anything.
  { place: 'a dialog', inDialog: true, renames: false },
])('a press outside the form saves the name in $place: $renames', async ({ inDialog, renames }) => {
  const backend = new FakeBackend()
  backend.addProject('/shop')
  const store = await backend.openPage()
  await store.init()
  const { installToastQueue } = await import('@/platform/toast-queue.ts')
  const { changesInDialog } = await import('@/components/Common/Kit/dialog-changes.ts')
  const { default: EnvNameForm } = await import('./EnvNameForm.vue')
  const renameEnvWorktree = vi.fn<() => Promise<boolean>>(() => Promise.resolve(true))
  Object.assign(store, { renameEnvWorktree })
  const worktree = { path: '/trees/till', branch: 'till' } as GitLinkedWorktree
  const naming = { projectId: 'id:/shop', worktree }
  // Stands in for the set a dialog provides. The form adds a function to it that tells whether it
  // has unsaved input.
  const changes = new Set<() => boolean>()
  const hasChanges = () => [...changes].some(isChanged => isChanged())
  // Attached to the real body, so that the press dispatched there happens in the same document but
  // outside the form.
  const form = mount(EnvNameForm, {
    attachTo: document.body,
    props: { tabId: 'first', naming, besideBranch: !inDialog, onClose: () => {} },
    global: {
      plugins: [{ install: installToastQueue }],
      provide: inDialog ? { [changesInDialog as symbol]: changes } : {},
    },
  })
  expect(hasChanges()).toBe(false)
  await form.get('input').setValue('Cash')
  // In the list case no set is provided, so it stays empty and reports no changes even after
  // typing.
  expect(hasChanges()).toBe(inDialog)
  document.body.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  await flushPromises()
  // Compares the whole list of calls, so a second rename would fail as well as a missing one.
  expect(renameEnvWorktree.mock.calls).toEqual(renames ? [['id:/shop', '/trees/till', 'Cash']] : [])
  // Takes the form out of the shared body, so it can't react to the press in the next case.
  form.unmount()
})
