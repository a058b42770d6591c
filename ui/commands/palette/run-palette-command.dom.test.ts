import { expect, it } from 'vitest'
import { createApp } from 'vue'
import { FakeBackend } from '@/store/app/fake-adapter.ts'

it('what an automation does in the window happens behind an open dialog, which keeps the keyboard, or fails', async () => {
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
  document.querySelector('textarea')!.focus()
  expect(document.activeElement).toBe(button)

  await expect(runPaletteCommand(store, 'system:command:renameWorkspaceTab')).rejects.toThrow('nothing to do')
})
