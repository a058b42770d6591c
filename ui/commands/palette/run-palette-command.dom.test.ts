/*
 * Runs palette commands by their id against a store with a fake backend, and checks what else they
 * change: the focus, the active tab, and whether a failure reaches the caller. Each test opens a
 * page, initialises the store and installs the toast queue before it runs a command. The markup is
 * written by hand, so it holds just a few elements that could have the focus.
 */
import { expect, it } from 'vitest'
import { createApp } from 'vue'
import type { ClientToolContext } from '@/store/assistant/client-tool-context.ts'
import { FakeBackend } from '@/store/app/fake-adapter.ts'

it('commands that an automation runs stay behind an open dialog, which keeps the focus, or fail', async () => {
  const backend = new FakeBackend()
  backend.addProject('/shop')
  const store = await backend.openPage()
  await store.init()
  const { installToastQueue } = await import('@/platform/toast-queue.ts')
  installToastQueue(createApp({}))
  const { runPaletteCommand } = await import('./palette-groups.ts')
  document.body.innerHTML = `<div data-slot="overlay" data-state="open"></div>
    <div role="dialog"><button></button></div><section data-pane-id="a"><textarea></textarea></section>`
  const button = document.querySelector('button')!
  button.focus()

  await runPaletteCommand(store, 'system:command:newTerminalInActiveTab')
  expect(store.activeTab.value?.root).toMatchObject({ binding: { kind: 'shell' } })
  expect(document.activeElement).toBe(button)
  // The focused element alone wouldn't show a request that is still pending, so the store is
  // checked as well.
  expect(store.state.paneFocusRequest).toBe(null)

  await expect(runPaletteCommand(store, 'system:command:renameWorkspaceTab')).rejects.toThrow('nothing to do')
})

it("a pull without new commits succeeds, and doesn't take the focus from another tab", async () => {
  const backend = new FakeBackend()
  backend.addProject('/shop')
  // The same answer serves the refresh and the pull, so branch and commits are equal before and
  // after: nothing new has arrived.
  const snapshot = () => ({ summary: { branch: 'main', upstream: 'origin/main' }, recentCommits: [] })
  Object.assign(backend.answers, { get_git_repo_snapshot: snapshot, pull_git_repository: snapshot })
  const store = await backend.openPage()
  await store.init()
  await store.refreshGitProject('id:/shop')
  const { installToastQueue } = await import('@/platform/toast-queue.ts')
  installToastQueue(createApp({}))
  const { runPaletteCommand } = await import('./palette-groups.ts')
  await store.newTerminalInActiveTab()
  document.body.innerHTML = `<section data-pane-id="${store.activePaneId.value}"><textarea>a</textarea></section>`
  const field = document.querySelector('textarea')!
  field.focus()
  field.dispatchEvent(new Event('input', { bubbles: true }))

  const answer = backend.hold('pull_git_repository')
  const pull = runPaletteCommand(store, 'git:pull:id:/shop')
  // Waits until the held call has reached the backend. Otherwise, the click and the new workspace
  // below could come before the pull, not during it.
  await expect.poll(() => backend.countCalls('pull_git_repository')).toBe(1)
  document.body.dispatchEvent(new MouseEvent('pointerdown', { bubbles: true }))
  store.newWorkspace()
  // Must be read after `newWorkspace` and before the answer, to compare with the tab that was
  // active while the pull was running.
  const { activeTabId } = store.state
  answer()
  await pull
  expect(store.state.activeTabId).toBe(activeTabId)

  backend.answers.pull_git_repository = () => Promise.reject(new Error('No route to host'))
  const failure = 'Pull failed: No route to host'
  await expect(runPaletteCommand(store, 'git:pull:id:/shop')).rejects.toThrow(failure)
  // The assistant's tool has to fail as well. Otherwise, the assistant would report a successful pull.
  const { paletteTools } = await import('../client-tools/command-palette.ts')
  const { activate_command_palette_item: tool } = paletteTools
  const input = { item_id: 'git:pull:id:/shop' }
  const context = { runner: store } as unknown as ClientToolContext
  const confirmation = tool.describeConfirmation(input, context)
  await expect(tool.handler(input, { ...context, confirmation })).rejects.toThrow(failure)

  backend.answers.list_git_stashes = () => []
  const pop = { item_id: 'git:stash-pop:id:/shop' }
  const agreed = tool.describeConfirmation(pop, context)
  const answered = await tool.handler(pop, { ...context, confirmation: agreed })
  // Having nothing to pop isn't a failure: unlike the rejected pull, the handler resolves, and
  // passes the message on in `told`.
  expect(answered).toMatchObject({ told: ['No stashes: There is nothing to pop on /shop.'] })
})
