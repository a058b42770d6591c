import { createAiBinding } from '@shared/workspace/pane-binding-factories.ts'
import { expect, it } from 'vitest'
import type { PageAiSession } from '../page-session.ts'
import { switchPaneThread } from './pane-threads.ts'

it('goes over to another thread with what was chosen for that one alone', () => {
  const chosen = { model: 'large', effort: 'high', speed: 'fast', permissionMode: 'all' }
  const binding = createAiBinding('a', '/p', 'Fix', 'one', { ...chosen, threadTabs: ['one', 'two'] })
  const session = { provider: 'a', cwd: '/p', projectRootPath: null, target: 'local', model: 'small' }
  const usual = { effort: null, speed: null, mode: 'agent', permissionMode: null, extendedContext: false }
  const next = switchPaneThread(binding, 'two', () => ({ ...session, ...usual }) as PageAiSession)
  expect(next).toEqual(
    createAiBinding('a', '/p', 'Fix', 'two', { model: 'small', mode: 'agent', threadTabs: ['one', 'two'] }),
  )
})
