/*
 * Runs an automation whose one action is an AI prompt with waitForCompletion, and waits until the
 * thread it started asks the person for something. A second thread then archives that thread with
 * the update_thread tool. The run has to end as canceled, and no summary may still list a pending
 * request.
 */
import { expect, test } from 'vitest'
import { createAutomationNode } from '@shared/automations/new-automation.ts'
import { backend, project } from '../support/agent-project.ts'
import { ThreadClient } from '../support/thread-client.ts'

test("an automation's run ends when another agent archives the thread that waits for the person", async () => {
  const { projects } = await backend.invoke('add_project', { path: project })
  await backend.invoke('notify_automation_frontend_ready', null)
  const trigger = createAutomationNode('manualTrigger', { x: 0, y: 0 }, 'go')
  const step = createAutomationNode('runAiPromptAction', { x: 0, y: 0 }, 'ask')
  Object.assign(step.data, { agentId: 'scripted', prompt: 'edit notes.md', waitForCompletion: true })
  // source and target have to repeat the ids given to createAutomationNode above, or the trigger
  // would lead to no step.
  const edges = [{ id: 'e', source: 'go', target: 'ask', sourceHandle: null }]
  const graph = { nodes: [trigger, step], edges, viewport: null }
  const automation = {
    id: 'a',
    projectId: projects[0]!.id,
    name: 'Notes',
    enabled: true,
    graph,
    updatedAt: '',
  }
  await backend.invoke('add_automation', { automation })
  await backend.invoke('fire_automation_trigger', { automationId: 'a', triggerNodeId: 'go', focus: null })
  // Threads with nothing pending are filtered out, so the empty list at the end means that no
  // request is left, not that there are no threads.
  const listAsking = async () =>
    (await backend.invoke('list_ai_thread_summaries', null)).filter(({ pending }) => pending.length)
  await expect.poll(listAsking).toHaveLength(1)
  const { threadId } = (await listAsking())[0]!

  const other = await ThreadClient.open(backend, { cwd: project })
  await other.send(`use update_thread ${JSON.stringify({ threadId, archived: true })}`)
  await other.idle()
  const readRun = async () =>
    (await backend.invoke('list_automation_debug_runs', { automationId: 'a', limit: 1 }))[0]
  await expect.poll(readRun).toMatchObject({ status: 'canceled' })
  expect(await listAsking()).toEqual([])
})
