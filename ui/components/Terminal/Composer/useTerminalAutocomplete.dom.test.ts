import { beforeEach, expect, test, vi } from 'vitest'
import { FakeBackend } from '@/store/app/fake-adapter.ts'

let backend: FakeBackend
beforeEach(async () => {
  backend = new FakeBackend()
  backend.answers.list_terminal_autocomplete_suggestions = () =>
    ['src/cart.js', 'src/prices.js'].map(value => ({ value, source: 'file' }))
  await backend.openPage()
})

test('Enter takes the file that was chosen, also in a line that the shell has, and else runs what is written', async () => {
  const { useTerminalAutocomplete } = await import('./useTerminalAutocomplete.ts')
  const applyEdit = vi.fn<(change: { insert: string }) => void>()
  const options = {
    enabled: () => true,
    runtimeKey: () => 'shell',
    projectId: () => null,
    sessionId: () => null,
    readCaret: () => ({ left: 0, top: 0, bottom: 0 }),
    isShellsOwn: true,
    applyEdit,
  }
  const suggest = useTerminalAutocomplete(options)
  const press = (key: string) => suggest.handleKeyEvent(new KeyboardEvent('keydown', { key }))
  const write = async (text: string) => {
    suggest.followLine({ text, cursor: text.length }, 'typed')
    await expect.poll(() => suggest.isOpen.value).toBe(true)
  }
  await write('rm -r src/')
  expect(press('Enter')).toBe(false)
  // The list came by itself: this key is the history's.
  await write('rm -r src')
  expect([press('ArrowUp'), suggest.isOpen.value]).toEqual([false, false])
  await write('rm -r src/c')
  expect([press('ArrowDown'), press('Enter')]).toEqual([true, true])
  expect(applyEdit).toHaveBeenCalledExactlyOnceWith({ from: 6, to: 11, insert: 'src/prices.js' })

  // A slow answer is taken as soon as it comes, so that the next Enter runs the whole command.
  const release = backend.hold('list_terminal_autocomplete_suggestions')
  const other = useTerminalAutocomplete({ ...options, isShellsOwn: false })
  const pressThere = (key: string) => other.handleKeyEvent(new KeyboardEvent('keydown', { key }))
  other.followLine({ text: 'rm src/ca', cursor: 9 }, 'typed')
  expect(pressThere('Tab')).toBe(true)
  release()
  await expect.poll(() => applyEdit.mock.lastCall?.[0].insert).toBe('src/cart.js')
  expect(pressThere('Enter')).toBe(false)
})
