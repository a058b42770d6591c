import type { TerminalAutocompleteRequest } from '@shared/contract/terminal-prompt.ts'
import { beforeEach, expect, test, vi } from 'vitest'
import { FakeBackend } from '@/store/app/fake-adapter.ts'

const place = {
  enabled: () => true,
  runtimeKey: () => 'shell',
  projectId: () => null,
  sessionId: () => null,
  readCaret: () => ({ left: 0, top: 0, bottom: 0 }),
}
let backend: FakeBackend
beforeEach(async () => {
  backend = new FakeBackend()
  backend.answers.list_terminal_autocomplete_suggestions = () =>
    ['src/cart.js', 'src/prices.js'].map(value => ({ value, source: 'file' }))
  await backend.openPage()
})

test('Enter accepts a selected file, also in a plain terminal, and otherwise runs the line', async () => {
  const { useTerminalAutocomplete } = await import('./useTerminalAutocomplete.ts')
  const applyEdit = vi.fn<(change: { insert: string }) => void>()
  const options = {
    ...place,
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
  // The list opened by itself, so ArrowUp leads to the history.
  await write('rm -r src')
  expect([press('ArrowUp'), suggest.isOpen.value]).toEqual([false, false])
  await write('rm -r src/c')
  expect([press('ArrowDown'), press('Enter')]).toEqual([true, true])
  expect(applyEdit).toHaveBeenCalledExactlyOnceWith({ from: 6, to: 11, insert: 'src/prices.js' })

  // Suggestions that arrive after Tab are inserted at once, so that the next Enter runs the whole command.
  const release = backend.hold('list_terminal_autocomplete_suggestions')
  const other = useTerminalAutocomplete({ ...options, isShellsOwn: false })
  const pressThere = (key: string) => other.handleKeyEvent(new KeyboardEvent('keydown', { key }))
  other.followLine({ text: 'rm src/ca', cursor: 9 }, 'typed')
  expect(other.whenCompleted()).toBe(null)
  expect(pressThere('Tab')).toBe(true)
  const completed = other.whenCompleted()
  release()
  expect(await completed).toBe(true)
  await expect.poll(() => applyEdit.mock.lastCall?.[0].insert).toBe('src/cart.js')
  expect(pressThere('Enter')).toBe(false)
})

test('Tab completes the word as in a shell, and ArrowRight accepts the shown rest of an earlier command', async () => {
  backend.answers.list_terminal_autocomplete_suggestions = ({
    request,
  }: {
    request: TerminalAutocompleteRequest
  }) => {
    const all = [
      { value: 'rm docs/a.md; git commit -qam "Less"', source: 'history' },
      { value: 'git push', source: 'history' },
      { value: 'docs/', source: 'file' },
      { value: 'src/', source: 'file' },
      { value: 'src/cart.ts', source: 'file' },
      { value: 'src/prices.ts', source: 'file' },
      { value: 'git checkout main', source: 'history' },
      ...(request.manual ? [{ value: 'checkout', source: 'git' }] : []),
    ] as const
    return all.filter(({ source, value }) =>
      value.startsWith(source === 'history' ? request.prefix : request.currentWord),
    )
  }
  const { useTerminalAutocomplete } = await import('./useTerminalAutocomplete.ts')
  let written = ''
  const suggest = useTerminalAutocomplete({
    ...place,
    applyEdit: ({ from, insert, to }) => (written = written.slice(0, from) + insert + written.slice(to)),
  })
  const complete = async (text: string, ...keys: string[]) => {
    written = text
    suggest.followLine({ text: '', cursor: 0 }, 'recalled')
    suggest.followLine({ text, cursor: text.length }, 'typed')
    await expect.poll(() => suggest.isOpen.value).toBe(true)
    for (const key of keys) suggest.handleKeyEvent(new KeyboardEvent('keydown', { key }))
    return written
  }
  expect(await complete('rm d', 'Tab')).toBe('rm docs/')
  expect(await complete('rm d', 'ArrowRight')).toBe('rm docs/a.md; git commit -qam "Less"')
  expect(await complete('git pu', 'Tab')).toBe('git push')
  // Before the first letter of a name is typed, the first Tab only shows the possible names, as in a shell.
  expect(await complete('git ', 'Tab')).toBe('git ')
  expect(await complete('git ', 'Tab', 'Tab')).toBe('git docs/')
  expect(await complete('cat src/', 'Tab')).toBe('cat src/')
  expect(await complete('cat src/p', 'Tab')).toBe('cat src/prices.ts')
  // If only earlier commands are listed, Tab asks for names of files and subcommands.
  await complete('git chec', 'Tab')
  expect([await suggest.whenCompleted(), written]).toEqual([true, 'git checkout'])
  // Tab also completes after the list was closed. An earlier command with the same end doesn't count as another name.
  written = 'git pus'
  const back = { text: written, cursor: written.length }
  suggest.followLine(back, 'typed')
  suggest.close()
  suggest.handleKeyEvent(new KeyboardEvent('keydown', { key: 'Tab' }))
  suggest.followLine(back, 'recalled')
  expect([await suggest.whenCompleted(), written]).toEqual([true, 'git push'])
  written = 'cat s'
  suggest.followLine({ text: written, cursor: written.length }, 'typed')
  suggest.close()
  suggest.handleKeyEvent(new KeyboardEvent('keydown', { key: 'Tab' }))
  await suggest.whenCompleted()
  expect([written, suggest.isChosen.value]).toEqual(['cat s', true])
})

test("an accepted folder's files are suggested when the shell shows the folder", async () => {
  backend.answers.list_terminal_autocomplete_suggestions = ({
    request,
  }: {
    request: TerminalAutocompleteRequest
  }) => [{ value: request.prefix.endsWith('/') ? 'src/cart.js' : 'src/', source: 'file' }]
  const { useTerminalAutocomplete } = await import('./useTerminalAutocomplete.ts')
  const suggest = useTerminalAutocomplete({
    ...place,
    isShellsOwn: true,
    applyEdit: () => {},
  })
  suggest.followLine({ text: 'rm sr', cursor: 5 }, 'typed')
  await expect.poll(() => suggest.isOpen.value).toBe(true)
  suggest.acceptAt(0)
  expect(suggest.isOpen.value).toBe(false)
  suggest.followLine({ text: 'rm src/', cursor: 7 }, 'completed')
  await expect.poll(() => suggest.items.value.map(({ value }) => value)).toEqual(['src/cart.js'])
})
