import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { expect, test } from 'vitest'
import { FakeBackend } from '@/store/app/fake-adapter.ts'

test('tools of agents open no dialog over a pane in which somebody writes', async () => {
  const backend = new FakeBackend()
  backend.addProject('/shop')
  Object.assign(backend.answers, { take_ai_client_tool_call: () => true, respond_ai_client_tool: () => null })
  await (await backend.openPage()).init()
  const { findClientTool } = await import('./index.ts')
  const { createClientToolExecutor } = await import('@/store/assistant/client-tool-executor.ts')
  const { runToolHandler } = createClientToolExecutor(() => true)
  document.body.innerHTML = '<div data-pane-id="one"><textarea>half a sentence</textarea></div>'
  document.querySelector('textarea')!.focus()
  for (const name of [
    'open_command_palette',
    'open_git_stash_dialog',
    'open_settings',
    'new_custom_script_prompt',
    'prompt_save_dashboard',
  ]) {
    const call = { backendSessionId: 'one', requestId: name, input: {}, mayRun: false }
    await runToolHandler({ ...call, tool: findClientTool(name)! })
    expect(backend.calls.at(-1)).toMatchObject([
      'respond_ai_client_tool',
      { requestId: name, result: { error: expect.stringContaining('is writing') } },
    ])
  }
})

test('an agent adds panes to the tab that it has opened, and not to the one in which the person writes', async () => {
  const backend = new FakeBackend()
  backend.addProject('/shop')
  Object.assign(backend.answers, { take_ai_client_tool_call: () => true, respond_ai_client_tool: () => null })
  const store = await backend.openPage()
  await store.init()
  const { findClientTool } = await import('./index.ts')
  const { createClientToolExecutor } = await import('@/store/assistant/client-tool-executor.ts')
  const { runToolHandler } = createClientToolExecutor(() => true)
  const call = async (name: string, input = {}) => {
    const request = { backendSessionId: 'one', requestId: name, mayRun: false }
    await runToolHandler({ ...request, input, tool: findClientTool(name)! })
    const [, answer] = backend.calls.findLast(([command]) => command === 'respond_ai_client_tool')!
    return (answer as { result: { output: { tabId: string } } }).result.output
  }
  await store.newTerminalInActiveTab()
  const own = { ...store.activeTab.value! }
  document.body.innerHTML = `<div data-pane-id="${store.activePaneId.value}"><textarea>half</textarea></div>`
  document.querySelector('textarea')!.focus()
  const { tabId } = await call('new_workspace')
  await call('new_terminal_in_active_tab', { tab_id: tabId })
  const rootOf = (id: string) => store.state.tabs.find(tab => tab.id === id)!.root
  expect(store.state.activeTabId).toBe(own.id)
  expect(rootOf(own.id)).toEqual(own.root)
  expect(rootOf(tabId)).toMatchObject({ binding: { kind: 'shell' } })
  await call('new_git_commit_graph_pane_in_active_tab', { tab_id: tabId })
  await call('add_git_commit_pane_to_active_tab_for_project', { tab_id: tabId, project_id: 'id:/shop' })
  expect(rootOf(own.id)).toEqual(own.root)
  const kinds = listLayoutPanes(rootOf(tabId)).map(({ binding }) => binding?.kind)
  expect(kinds.toSorted()).toEqual(['gitCommit', 'gitCommitGraph', 'shell'])
})
