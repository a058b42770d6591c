import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { addLaxAgent, backend, project, restart } from '../support/agent-project.ts'
import { textOfTurn, ThreadClient } from '../support/thread-client.ts'

const ask = (request: string) => `use ask_orvo ${JSON.stringify({ request })}`
const assistantOf = ({ threadId }: ThreadClient) =>
  backend.invoke('get_ai_session_view', { threadId: `orvo-companion:${threadId}` })

test("an agent can't have the assistant do what it would have to ask for itself", async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  await thread.send(ask('edit NOTES.md'))
  await thread.idle()
  expect(existsSync(join(project, 'NOTES.md'))).toBe(false)

  const other = await ThreadClient.open(backend, { cwd: project })
  await other.send('edit NOTES.md')
  const { pendingPermissions } = await other.until(view => view.pendingPermissions.length > 0)
  const allow = { threadId: other.threadId, optionId: 'yes' }
  await thread.send(ask(`use respond_thread_permission ${JSON.stringify(allow)}`))
  await thread.idle()
  expect(other.follow().pendingPermissions).toEqual(pendingPermissions)

  // The page asks the person before it runs a script, unless the agent may run commands without asking.
  for (const permissionMode of ['ask', 'fullAccess']) {
    await backend.invoke('update_ai_session_settings', {
      threadId: thread.threadId,
      update: { permissionMode },
    })
    await thread.send(ask('use run_script {"script_id":"serve"}'))
    const { pendingClientTool } = await thread.until(view => view.pendingClientTool !== null)
    expect(pendingClientTool!.mayRun === true).toBe(permissionMode === 'fullAccess')
    const { requestId } = pendingClientTool!
    const question = { title: 'Run "serve"?', summary: '' }
    await backend.invoke('ask_for_ai_client_tool_call', { requestId, question })
    const summaries = await backend.invoke('list_ai_thread_summaries', null)
    const { activity, pending } = summaries.find(({ threadId }) => threadId === thread.threadId)!
    expect([activity, pending[0]?.title]).toEqual(['needsAttention', question.title])
    const result = { success: true, output: { started: true }, error: null }
    await backend.invoke('respond_ai_client_tool', { sessionId: '', requestId, result })
    const answer = { text: '{"started":true}', appActions: ['Ran script'] }
    expect(JSON.parse(textOfTurn(await thread.idle()))).toEqual(answer)
  }
})

test("the assistant's program changes no files for an agent, in whichever mode that works", async () => {
  const agentId = await addLaxAgent()
  for (const permissionMode of ['ask', 'fullAccess', null]) {
    const thread = await ThreadClient.open(backend, { cwd: project, agentId, permissionMode })
    await thread.send(ask('edit NOTES.md'))
    await thread.idle()
    await thread.send(ask('edit NOTES.md'), { mode: 'plan' })
    await thread.idle()
    expect(existsSync(join(project, 'NOTES.md'))).toBe(false)
  }
  const thread = await ThreadClient.open(backend, { cwd: project })
  await thread.send(ask(' '))
  expect(textOfTurn(await thread.idle())).toContain('"request" is empty')
})

test("the person answers the assistant in the agent's thread, and stops both together", async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  const { threadId } = thread
  const isAsked = () => thread.until(({ pendingQuestions }) => pendingQuestions.length > 0)
  await thread.send(ask('ask'))
  const { requestId } = (await isAsked()).pendingQuestions[0]!
  const answers = { color: 'blue' }
  const given = { sessionId: threadId, requestId, action: 'accept' as const, answers }
  await backend.invoke('respond_ai_pending_input', given)
  expect(textOfTurn(await thread.idle())).toContain('You said: accept')

  await thread.send(ask('ask'))
  await isAsked()
  await backend.invoke('stop_ai_session_thread', { threadId })
  expect((await thread.idle()).pendingQuestions).toEqual([])
  await expect.poll(() => assistantOf(thread)).toBeNull()

  // The next start leaves nothing of an assistant whose agent has ended.
  await thread.send(ask('long'))
  await expect.poll(() => assistantOf(thread)).toMatchObject({ status: 'streaming' })
  await restart()
  expect(await assistantOf(thread)).toBeNull()
})
