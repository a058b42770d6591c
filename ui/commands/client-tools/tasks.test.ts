/*
 * Runs the real get_task and update_task handlers against a fake backend to check when an agent
 * may replace a description: once its own session has read or written the text that stands there,
 * or if the new text still contains it. All steps share one `task` variable, so their order
 * matters.
 */
import { expect, test } from 'vitest'
import type { Task } from '@shared/contract/task-records.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { setActivePlatformAdapter } from '@/platform/backend-bridge.ts'
import type { PlatformAdapter } from '@/platform/platform-adapter.ts'
import { createAppState } from '@/store/app/state.ts'
import type { ClientToolContext } from '@/store/assistant/client-tool-context.ts'
import { taskTools } from './tasks.ts'

test("an agent can't replace a task description that it hasn't read", async () => {
  const state = createAppState()
  state.data.projects = [{ id: 'p' } as Project]
  const nothing = { blockedBy: [], facts: {}, workflow: {}, updatedAt: 0 } as unknown as Task
  let task: Task = { ...nothing, id: 't', number: 1, body: 'Hers.' }
  const answers: Record<string, () => unknown> = { list_tasks: () => [task], get_task: () => ({ task }) }
  const backend = { invoke: async (command: string) => answers[command]!() }
  setActivePlatformAdapter({ app: {}, backend } as unknown as PlatformAdapter)
  // Writes to the variable that `list_tasks` reads, so the next call sees the change.
  const updateTask = async (_: string, patch: Partial<Task>) => (task = { ...task, ...patch })
  const runner = { state, updateTask, ensureTaskStatuses: async () => {} }
  const ask = (name: 'get_task' | 'update_task', body?: string, sessionId = 'one') =>
    taskTools[name].handler({ project_id: 'p', number: 1, body }, {
      runner,
      sessionId,
    } as unknown as ClientToolContext)

  await expect(ask('update_task', 'Mine.')).rejects.toThrow('you have not read')
  // Passes unread because the new text contains "Hers."; having written it, the session may then
  // replace it outright.
  await ask('update_task', 'Hers. And mine.')
  await ask('update_task', 'Mine.')
  task = { ...task, body: 'Hers again.' }
  await expect(ask('update_task', 'Mine.')).rejects.toThrow('you have not read')
  // Notes the text for session `another` only, so `one` is still refused.
  await ask('get_task', undefined, 'another')
  await expect(ask('update_task', 'Mine.')).rejects.toThrow('you have not read')
  await ask('get_task')
  await ask('update_task', 'Mine.')
  expect(task.body).toBe('Mine.')
})
