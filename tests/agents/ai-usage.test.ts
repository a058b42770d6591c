/*
 * Checks how the cost of turns is counted and what a daily budget does once it is spent. Each test
 * starts its own backend on a temporary folder, because usage left over from another test would
 * shift the sums. An edit turn costs 0.02, and a prompt is let through as long as the amount spent
 * so far is below the budget, so the last turn may exceed it. At the end the backend is stopped
 * before its folder is removed.
 */
import { mkdirSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buildUsageRange } from '@shared/ai-usage/usage-days.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { expect, test } from 'vitest'
import { toRealPath } from '@system/places.ts'
import { removeFolder } from '../support/remove-folder.ts'
import { startAgentBackend, textOfTurn, ThreadClient } from '../support/thread-client.ts'

test('each turn is counted, including the first of a new session, and a spent budget blocks the next prompt', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-usage-'))
  const project = join(folder, 'project')
  mkdirSync(project)
  const backend = await startAgentBackend(join(folder, 'data'))
  await backend.invoke('add_project', { path: project })
  // Opens a new thread each time, so both counted turns are the first of their session.
  const work = async () => {
    const thread = await ThreadClient.open(backend, { cwd: project, permissionMode: 'fullAccess' })
    await thread.send('edit NOTES.md one line')
    await thread.idle()
    return thread
  }
  await work()
  const thread = await work()
  // Each entry of `byProvider` is a pair of the provider's id and its numbers. The wait is needed
  // because the second turn may be counted a little after the thread becomes idle.
  const { byProvider } = await backend.event('ai-usage:today', today => today.byProvider[0]?.[1].turns === 2)
  expect(byProvider).toMatchObject([['scripted', { costUsd: 0.04 }]])
  const report = await backend.invoke('get_ai_usage_report', { query: buildUsageRange(1) })
  // The temporary folder can lead through a symbolic link, while the report names the real path.
  expect(report).toMatchObject({ threadCount: 2, byProject: [{ projectRoot: toRealPath(project) }] })

  const settings = (await backend.invoke('get_settings', null)) as AppSettings
  const aiUsageDailyBudgets = { scripted: 0.01 }
  // Spreads the settings that were read before, so that only the budget changes.
  await backend.invoke('save_settings', { settings: { ...settings, aiUsageDailyBudgets } })
  await expect(thread.send('edit NOTES.md another')).rejects.toThrow('ai-usage:budget-blocked:')
  const { providers } = await backend.invoke('get_ai_usage_limits', null)
  const limits = providers.find(({ providerId }) => providerId === 'scripted')
  // 0.04 spent of a budget of 0.01 gives 400 percent, so the value isn't capped at 100.
  expect(limits?.windows).toMatchObject([{ id: 'budget:daily', usedPercent: 400 }])
  await backend.end('SIGKILL')
  await removeFolder(folder)
})

test('what a spent budget has held back goes on once it is raised, also after a restart', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-budget-'))
  let backend = await startAgentBackend(join(folder, 'data'))
  const settings = (await backend.invoke('get_settings', null)) as AppSettings
  const save = (scripted: number) =>
    backend.invoke('save_settings', { settings: { ...settings, aiUsageDailyBudgets: { scripted } } })
  await save(0.03)
  let thread = await ThreadClient.open(backend, { cwd: folder, permissionMode: 'fullAccess' })
  // Doesn't wait for the answers, so the later prompts are queued behind the first.
  for (const name of ['one', 'two', 'three', 'four']) await thread.send(`edit ${name} line`)
  // With a budget of 0.03 the second prompt still runs, as 0.02 is spent by then. After it the sum
  // is 0.04, and the third is held back.
  await thread.until(({ queuedPrompts }) => !!queuedPrompts[0]?.dispatchError)
  // 0.04 is below 0.05, so the third prompt goes on by itself. It raises the sum to 0.06, which
  // holds back the fourth after 6 turns.
  await save(0.05)
  const { turns } = await thread.until(
    view => view.turns.length === 6 && !!view.queuedPrompts[0]?.dispatchError,
  )
  expect(textOfTurn(thread.view!, 4)).toBe('edit three line')
  expect(turns).toHaveLength(6)

  await backend.end('SIGTERM')
  // Uses the same data folder, so the spent amount and the held prompt must come from what was
  // stored.
  backend = await startAgentBackend(join(folder, 'data'))
  await save(1)
  thread = await ThreadClient.open(backend, { cwd: folder, threadId: thread.threadId })
  // Nobody sends anything after the restart. The raised budget alone must release the fourth
  // prompt, which is turn 6 of 8.
  await thread.until(view => view.turns.length === 8 && view.status === 'ready')
  expect(textOfTurn(thread.view!, 6)).toBe('edit four line')
  await backend.end('SIGKILL')
  await removeFolder(folder)
})

test('a spent budget also blocks automatic prompts, until the person sends them anyway', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-budget-'))
  const backend = await startAgentBackend(join(folder, 'data'))
  const settings = (await backend.invoke('get_settings', null)) as AppSettings
  // `more` is spread last and can therefore replace the budget itself, as the last step does. Each
  // call starts from the original settings, so an action set by an earlier call doesn't remain.
  const save = (more: Partial<AppSettings>) =>
    backend.invoke('save_settings', {
      settings: { ...settings, aiUsageDailyBudgets: { scripted: 0.03 }, ...more },
    })
  await save({})
  const thread = await ThreadClient.open(backend, { cwd: folder, permissionMode: 'fullAccess' })
  const { threadId } = thread
  // Each turn costs two cents.
  for (const name of ['one', 'two', 'three']) await thread.send(`edit ${name} line`)
  const held = await thread.until(({ queuedPrompts }) => !!queuedPrompts[0]?.dispatchError)
  // Two prompts and their answers make 4 turns, and the third prompt waits.
  expect([held.turns.length, held.queuedPrompts.length]).toEqual([4, 1])

  const goal = { threadId, operationId: 'a', objective: 'All', initialPrompt: { prompt: 'edit goal line' } }
  await expect(backend.invoke('start_ai_thread_goal', goal)).rejects.toThrow('ai-usage:budget-blocked:')
  await save({ aiUsageBudgetAction: 'block' })
  // The override covers the initial prompt, which adds 2 turns to the 4. The goal's next automatic
  // prompt is blocked again, so the goal is paused at 6 turns.
  await backend.invoke('start_ai_thread_goal', { ...goal, budgetOverride: true })
  const paused = await thread.until(view => view.goal?.status === 'paused')
  expect([paused.turns.length, paused.goal?.detail]).toEqual([6, expect.stringContaining('budget')])
  await save({ aiUsageBudgetAction: 'askFirst' })
  const resumed = { threadId, goalId: paused.goal!.id }
  await expect(backend.invoke('resume_ai_thread_goal', resumed)).rejects.toThrow('ai-usage:budget-blocked:')
  // Ends the goal, so that the turns counted below come only from the prompt that is sent again.
  await backend.invoke('end_ai_thread_goal', resumed)

  const spec = { agentId: 'scripted', cwd: folder, purpose: 'ephemeral', permissionMode: 'fullAccess' }
  const question = { warmupKey: 'k', spec, prompt: 'edit loose line', timeoutMs: 9000, responseSchema: null }
  const ask = () => backend.invoke('run_warmable_ephemeral_ai_request', question as never)
  // A one-shot request belongs to no stored thread, but the same budget applies to it.
  await expect(ask()).rejects.toThrow('ai-usage:budget-blocked:')

  const resend = () =>
    backend.invoke('mutate_ai_session_queue', {
      threadId,
      action: { kind: 'resend', id: held.queuedPrompts[0]!.id },
    })
  // With `block` even an explicit request to send the prompt is refused. With `askFirst` the same
  // request counts as consent, and the turns go from 6 to 8.
  await save({ aiUsageBudgetAction: 'block' })
  await expect(resend()).rejects.toThrow('budget')
  await save({ aiUsageBudgetAction: 'askFirst' })
  await resend()
  expect((await thread.idle()).turns.length).toBe(8)

  // Without an entry for the provider there is no limit, and the question that was refused before
  // gets through.
  await save({ aiUsageDailyBudgets: {} })
  const before = backend.events.length
  await ask()
  // The usage may be reported only after the answer has returned, so the events are polled. Only
  // those after `before` count, since earlier turns have caused the same event.
  await expect.poll(() => backend.events.slice(before).map(({ event }) => event)).toContain('ai-usage:today')
  await backend.end('SIGKILL')
  await removeFolder(folder)
})
