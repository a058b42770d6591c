/*
 * Checks that a plan limit keeps a steady reset time between reports, and that the limits of a
 * second Codex account are listed under that account's own id. The first test calls the matching
 * function directly. The second opens a backend on a temporary folder, notes a turn and reads the
 * limits back, so the settings and the session's log have to be in place before the turn is noted.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { AiSessionView } from '@shared/ai/session-records.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { openBackend } from '../service.ts'
import { keepResetTimes, readLimits } from './limits.ts'
import { noteTurn } from './note-turn.ts'

test('a slightly different reset time counts as the same, and a new one replaces it', () => {
  const week = (resetsAtMs: number | null) => [
    { id: 'primary', label: 'Weekly', kind: 'plan' as const, usedPercent: 97, resetsAtMs },
  ]
  const told = (known: number | null, now: number | null) =>
    keepResetTimes(week(known), week(now))[0]!.resetsAtMs
  // The times are 731 ms apart, so the known one stays. The next pair is 18,000,000 ms apart, so
  // the new one wins.
  expect(told(9_000_000, 9_000_731)).toBe(9_000_000)
  expect(told(9_000_000, 27_000_000)).toBe(27_000_000)
  expect(told(null, 9_000_000)).toBe(9_000_000)
})

test('a second Codex account has limits of its own, which Codex writes to the folder of that account', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'codex-'))
  vi.stubEnv('ORVO_DATA', join(folder, 'data'))
  const backend = openBackend(() => {})
  onTestFinished(() => {
    backend.close()
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true })
  })
  const account = { id: 'codex-acp#work', name: 'Work', env: { CODEX_HOME: join(folder, 'work') } }
  backend.database.documents.put('settings', 'app', {
    enabledRegistryAgents: [{ id: 'codex-acp' }],
    agentProfiles: [account],
    aiUsageTrackedProviders: [account.id],
  })
  const day = join(folder, 'work', 'sessions', '2026', '03', '12')
  mkdirSync(day, { recursive: true })
  // The log's folder is derived from the first 12 hex digits of the session id, which hold its
  // creation time in milliseconds.
  const time = Date.UTC(2026, 2, 12, 12).toString(16).padStart(12, '0')
  const session = `${time.slice(0, 8)}-${time.slice(8)}-7000-8000-000000000000`
  // Seconds from now keep the window from counting as ended when it is read back. The 300 minutes
  // become "5 hours".
  const limits = { primary: { used_percent: 97, window_minutes: 300, resets_in_seconds: 600 } }
  const line = JSON.stringify({ payload: { rate_limits: limits } })
  writeFileSync(join(day, `rollout-2026-03-12T12-00-00-${session}.jsonl`), `${line}\n`)
  const view = { provider: account.id, cliSessionId: session, turns: [], cwd: folder }
  // Without usage or a reported cost, nothing is recorded for the turn itself, but the limits are
  // still read.
  await noteTurn(backend, view as unknown as AiSessionView, 'turn', null)
  const { providers } = readLimits(backend)
  expect(providers.find(({ providerId }) => providerId === account.id)?.windows).toMatchObject([
    { label: '5 hours', usedPercent: 97 },
  ])
})
