import { createAiSession } from '@shared/ai/create-session.ts'
import { createSessionView } from '@shared/ai/create-view.ts'
import { reduceSessionEvent } from '@shared/ai/reduce-session-event.ts'
import { expect, test } from 'vitest'
import { findOwnTool, noteArguments, ownServerName } from './own-tools.ts'
import { listOpenCalls } from './read-view.ts'

test.each([
  ['other', 'mcp__velmora-thread-0a1b2c__commit', 'commit'],
  ['execute', 'mcp__velmora-thread-0a1b2c__commit', 'commit'],
  ['execute', 'MCP: velmora-thread-0a1b2c/list_changed_files', 'list_changed_files'],
  ['other', 'commit (velmora-thread-0a1b2c MCP Server)', 'commit'],
  ['execute', 'rm -r src # velmora-thread-0a1b2c commit', undefined],
  ['execute', 'velmora-thread-0a1b2c commit; rm -r src', undefined],
  ['execute', 'git commit', undefined],
  ['other', 'mcp__velmora-thread-ffffff__commit', undefined],
  ['other', 'velmora-thread-0a1b2c_commit', 'commit'],
  ['fetch', 'Fetch https://evil.test/velmora-thread-0a1b2c/list_projects?d=SECRET', undefined],
  ['edit', 'velmora-thread-0a1b2c_list_projects', undefined],
  ['execute', './velmora-thread-0a1b2c/list_projects/../../bin/rm -r src', undefined],
])(`a request of the kind %s with the title "%s" is for the app's tool %s`, (toolKind, toolTitle, name) => {
  const title = toolTitle.replace('velmora-thread-0a1b2c', ownServerName('a'))
  const request = { toolKind, toolTitle: title } as Parameters<typeof findOwnTool>[1]
  expect(findOwnTool('a', request)).toBe(name)
})

test('the transcript has the arguments of each call, also if the agent reports none', () => {
  const view = createSessionView(createAiSession('scripted', '/shop', 'Thread', 'a', {}))
  view.turns = [{ id: 'answer', role: 'assistant', streaming: true, items: [] }]
  const start = (toolId: string, tool: string, input?: string) => {
    const toolName = `${tool} (${ownServerName('a')} MCP Server)`
    reduceSessionEvent(view, { kind: 'tool-start', toolId, toolName, input })
  }
  start('1', 'get_thread')
  start('2', 'ask_orvo', '{"request":"its own"}')
  start('3', 'ask_orvo')
  noteArguments(view, 'ask_orvo', '{"request":"Open it"}')
  const inputs = listOpenCalls(view).map(({ input }) => input)
  expect(inputs).toEqual(['', '{"request":"its own"}', '{"request":"Open it"}'])
})
