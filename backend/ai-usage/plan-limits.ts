import { isPlainRecord } from '@shared/value-coercers.ts'
import { closeSync, existsSync, openSync, readdirSync, readSync, fstatSync } from 'node:fs'
import { join } from 'node:path'
import type { AiUsageWindow } from '@shared/contract/ai-usage.ts'
import { homeFolderIn } from '@system/places.ts'

const HOUR = 3_600_000
const DAY = 24 * HOUR
const TAIL = 64 * 1024

function labelOf(minutes: number): string {
  if (minutes % (24 * 60) === 0) return minutes === 7 * 24 * 60 ? 'Weekly' : `${minutes / (24 * 60)} days`
  return `${Math.round(minutes / 60)} hours`
}
const toMs = (seconds: unknown) => (typeof seconds === 'number' ? seconds * 1000 : null)

/**
 * Reads the limits of a Claude subscription. Claude Code reports them when they have changed, together with how full the context
 * is.
 */
export function readClaudeWindows(meta: unknown): AiUsageWindow[] | null {
  const limit = isPlainRecord(meta) ? meta['_claude/rateLimit'] : null
  const windows = isPlainRecord(limit) ? limit.unifiedWindows : null
  if (!isPlainRecord(windows)) return null
  const names = { five_hour: 5 * 60, seven_day: 7 * 24 * 60 }
  const found = Object.entries(names).flatMap(([id, minutes]): AiUsageWindow[] => {
    const window = windows[id]
    if (!isPlainRecord(window) || typeof window.utilization !== 'number') return []
    const usedPercent = window.utilization * 100
    return [{ id, label: labelOf(minutes), kind: 'plan', usedPercent, resetsAtMs: toMs(window.resetsAt) }]
  })
  return found.length ? found : null
}

function readTail(path: string): string {
  const file = openSync(path, 'r')
  try {
    const { size } = fstatSync(file)
    const bytes = Buffer.alloc(Math.min(size, TAIL))
    readSync(file, bytes, 0, bytes.length, size - bytes.length)
    return bytes.toString()
  } finally {
    closeSync(file)
  }
}
/**
 * Finds the log of a Codex session. It is in a folder that is named by the date, and the session's id begins with the time at
 * which it was created.
 */
function findCodexLog(sessionId: string, env: NodeJS.ProcessEnv): string | null {
  const madeAt = Number.parseInt(sessionId.replaceAll('-', '').slice(0, 12), 16)
  if (!Number.isFinite(madeAt)) return null
  const root = join(env.CODEX_HOME || join(homeFolderIn(env), '.codex'), 'sessions')
  for (const shift of [0, -DAY, DAY]) {
    const day = new Date(madeAt + shift)
    const parts = [day.getFullYear(), day.getMonth() + 1, day.getDate()]
    const folder = join(root, ...parts.map(part => `${part}`.padStart(2, '0')))
    const name = existsSync(folder) && readdirSync(folder).find(one => one.endsWith(`-${sessionId}.jsonl`))
    if (name) return join(folder, name)
  }
  return null
}
/**
 * Reads the limits of a Codex subscription. Codex only writes them to the session's log. `env` is the agent's environment: a second
 * account has a folder of its own.
 */
export function readCodexWindows(
  sessionId: string,
  env: NodeJS.ProcessEnv,
  now: number,
): AiUsageWindow[] | null {
  const path = findCodexLog(sessionId, env)
  const line =
    path &&
    readTail(path)
      .split('\n')
      .findLast(text => text.includes('"rate_limits":{'))
  if (!line) return null
  const { payload } = JSON.parse(line) as { payload?: { rate_limits?: Record<string, unknown> } }
  const found = ['primary', 'secondary'].flatMap((id): AiUsageWindow[] => {
    const window = payload?.rate_limits?.[id]
    if (!isPlainRecord(window) || typeof window.used_percent !== 'number') return []
    const minutes = typeof window.window_minutes === 'number' ? window.window_minutes : 0
    const after = window.resets_in_seconds
    const resetsAtMs = toMs(window.resets_at) ?? (typeof after === 'number' ? now + after * 1000 : null)
    const label = minutes ? labelOf(minutes) : id
    return [{ id, label, kind: 'plan', usedPercent: window.used_percent, resetsAtMs }]
  })
  return found.length ? found : null
}
