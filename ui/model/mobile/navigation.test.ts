import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { expect, test } from 'vitest'
import { readMobileNavigation } from './navigation.ts'

const leaf = (id: string, scriptId: string) => ({
  kind: 'terminal',
  id,
  binding: { kind: 'script', scriptId },
  scriptId,
})
const tabs = [{ id: 't', kind: 'workspace', root: leaf('p', 'dev') }] as unknown as WorkspaceTab[]
const script = (scriptId: string) => ({ kind: 'script', tabId: 't', paneId: 'p', scriptId, label: 'dev' })
const pane = (paneId: string) => ({ kind: 'pane', tabId: 't', paneId, label: 'x' })
const read = (stored: unknown) => readMobileNavigation(JSON.stringify(stored), tabs)

test.each([
  [{ activeTab: 'scripts' }, 'more', 'scripts'],
  [{ activeTab: 'ai' }, 'orvo', null],
  [{ activeTab: 'agents', morePanel: 'git' }, 'agents', null],
  [{ activeTab: 'more', morePanel: 'nowhere' }, 'more', null],
  [{ activeTab: 7, morePanel: 'git' }, 'orvo', 'git'],
])('stored navigation %j opens tab %s and page %s', (stored, activeTab, morePanel) => {
  expect(read(stored)).toMatchObject({ activeTab, morePanel })
})
test('a page that was closed elsewhere is dropped with every page above it', () => {
  const stacks = {
    ai: script('dev'),
    tasks: [script('dev'), pane('gone'), pane('p')],
    agents: [script('other'), pane('p')],
    more: [{ kind: 'unsupported', label: 'x', reason: 'no reason' }],
    constructor: [pane('p')],
  }
  expect(read({ subPageByTab: stacks })?.subPageByTab).toEqual({
    orvo: [script('dev')],
    tasks: [script('dev')],
  })
  expect(readMobileNavigation('no JSON', tabs)).toBeNull()
})
