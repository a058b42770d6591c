import type { GitLogCommit, GitRepoSummary } from '@shared/contract/git.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope, shallowRef } from 'vue'
import { useKeptPlaces } from '@/components/Common/useKeptPlaces.ts'
import { buildGitTreeItems } from '@/model/explorer/git-tree.ts'

beforeEach(() => vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] }))
afterEach(() => vi.useRealTimers())

test("an agent's commit moves none under the hand; what is read for the first time or committed by the person shows at once", () => {
  const log = shallowRef('')
  const commandTurn = shallowRef(0)
  const isInSight = shallowRef(true)
  const project = { id: 'p', name: 'shop', path: '/shop', scriptGroups: [] }
  const scope = effectScope()
  const { built, handlers } = scope.run(() =>
    useKeptPlaces(
      () => isInSight.value,
      keep =>
        buildGitTreeItems(
          [
            {
              project,
              snapshot: {
                summary: { headSha: 'a' } as GitRepoSummary,
                recentCommits: [...log.value].map(sha => ({ sha, subject: sha }) as GitLogCommit),
              },
              worktrees: [],
            },
          ],
          {
            limit: 9,
            commitDefaultVisibleItems: 3,
            expandedListIds: [],
            showCommitGraphListAction: false,
            inSpace: false,
            commandTurn: commandTurn.value,
            keep,
          },
        )[0]!
          .children!.at(-1)!
          .children!.map(({ label }) => label),
    ),
  )!
  const read = (now: string) => {
    log.value = now
    return built.value.join('')
  }
  expect(read('')).toBe('')
  vi.advanceTimersByTime(2000)
  handlers.pointermoveCapture()
  expect(read('ba')).toBe('ba')
  expect(read('cba')).toBe('ba')
  vi.advanceTimersByTime(2000)
  expect(read('dcba')).toBe('ba')
  commandTurn.value++
  expect(read('edcba')).toBe('edc')
  commandTurn.value++
  expect(built.value.join('')).toBe('edc')

  isInSight.value = false
  commandTurn.value++
  expect(read('fedcba')).toBe('edc')
  isInSight.value = true
  expect(built.value.join('')).toBe('fed')
  scope.stop()
})
