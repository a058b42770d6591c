/*
 * Checks how the search handles answers that arrive late. The mocked backend leaves each request
 * open until the test answers it through `answers`, so the order of calls and answers is under
 * control. There is no terminal widget, so matches come from the backend alone.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { effectScope, shallowRef } from 'vue'
import { useTerminalSearch } from './useTerminalSearch.ts'

/**
 * `vi.mock` is moved above the imports, so the mock that its factory uses must be hoisted as well.
 */
const invokeBackend = vi.hoisted(() => vi.fn())
vi.mock('@/platform/backend-bridge.ts', async original => ({
  ...(await original<object>()),
  hasBackend: () => true,
  invokeBackend,
}))
const scope = effectScope()
// Stopping the scope ends the watchers that the search created in it.
afterEach(() => scope.stop())

test('repeats the search when the terminal gets other output, and drops earlier answers', async () => {
  const onError = vi.fn()
  const search = scope.run(() =>
    useTerminalSearch({
      terminal: shallowRef(null),
      runtimeKey: () => 'script:dev',
      visible: () => true,
      onError,
    }),
  )!
  const shown = () => search.searchMatches.value
  const options = { caseSensitive: false, wholeWord: false }
  const answers: ((starts: number[]) => void)[] = []
  invokeBackend.mockImplementation(
    () =>
      new Promise(done => {
        answers.push(starts => done({ matches: starts.map(start => ({ start })) }))
      }),
  )

  void search.setSearchQuery('error', options)
  await expect.poll(() => answers).toHaveLength(1)
  // The first request is still open, so the restart only marks it for a repeat. Its three matches
  // belong to an older generation and are dropped, and the second request goes out after that.
  search.restartSearch()
  answers[0]!([1, 2, 3])
  await expect.poll(() => answers).toHaveLength(2)
  expect(shown()).toMatchObject({ total: 0, pending: true })
  answers[1]!([7])
  // A new search starts at the latest match. With one match, that is index 0.
  await expect.poll(shown).toMatchObject({ index: 0, total: 1 })

  search.clearSearch()
  // Without a term there is no request, so the number of answers stays at two.
  await search.refreshSearch()
  expect(shown()).toMatchObject({ index: -1, total: 0, pending: false })
  expect(answers).toHaveLength(2)

  void search.setSearchQuery('e', options)
  await expect.poll(() => answers).toHaveLength(3)
  // Both terms wait for the answer to `e`. By then `er` is outdated, so only `err` is sent, as the
  // fourth request.
  for (const term of ['er', 'err']) void search.setSearchQuery(term, options)
  answers[2]!([1, 2, 3])
  await expect.poll(() => answers).toHaveLength(4)
  expect(invokeBackend.mock.lastCall![1]).toMatchObject({ term: 'err' })
  expect(onError).not.toHaveBeenCalled()
})
