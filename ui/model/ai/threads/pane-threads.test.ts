/*
 * Checks what a pane's binding holds after a switch to another thread tab and after a change of
 * folder. Both cases start from a binding with the tabs one and two, of which one is shown, and
 * compare the binding that comes back.
 */
import { threadContextOf } from '@shared/ai/thread-tabs.ts'
import { createAiBinding } from '@shared/workspace/pane-binding-factories.ts'
import { expect, it } from 'vitest'
import type { PageAiSession } from '../page-session.ts'
import { patchAiBinding, switchPaneThread } from './pane-threads.ts'

it('switchPaneThread takes the settings of the other thread, not those of the former one', () => {
  const chosen = { model: 'large', effort: 'high', speed: 'fast', permissionMode: 'all' }
  const binding = createAiBinding('a', '/p', 'Fix', 'one', { ...chosen, threadTabs: ['one', 'two'] })
  const session = {
    provider: 'a',
    label: 'New',
    cwd: '/p',
    projectRootPath: null,
    target: 'local',
    model: 'small',
  }
  // Null and false both leave a setting out of the binding, so the expected result has only a
  // model and a mode.
  const usual = { effort: null, speed: null, mode: 'agent', permissionMode: null, extendedContext: false }
  const next = switchPaneThread(binding, 'two', () => ({ ...session, ...usual }) as PageAiSession)
  expect(next).toEqual(
    createAiBinding('a', '/p', 'New', 'two', { model: 'small', mode: 'agent', threadTabs: ['one', 'two'] }),
  )
})

it('keeps the folders of the other tabs when the shown thread moves into a worktree', () => {
  const binding = createAiBinding('a', '/p', 'Fix', 'one', { threadTabs: ['one', 'two'] })
  // The patch names one folder for the whole binding, yet only the shown thread may move; tab two
  // must still resolve to the former /p.
  const moved = patchAiBinding(binding, { cwd: '/worktrees/fix' })
  expect([threadContextOf(moved, 'one').cwd, threadContextOf(moved, 'two').cwd]).toEqual([
    '/worktrees/fix',
    '/p',
  ])
})
