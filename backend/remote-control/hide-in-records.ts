import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import { SecretFilter } from '../hide-secrets.ts'
import { listStoredSecrets } from '../settings/setting-secrets.ts'
import type { Documents } from '../storage/documents.ts'
import { isRecords } from '../workspace/change-for-others.ts'

type Part = 'projects' | 'dashboards' | 'templates' | 'automations'

export function hideInRecords(answer: unknown, parts: readonly Part[], documents: Documents): unknown {
  if (!parts.length || !isPlainRecord(answer)) return answer
  if (!isRecords(answer)) {
    const inner = Object.entries(answer).find(([, value]) => isRecords(value))
    return inner ? { ...answer, [inner[0]]: hideInRecords(inner[1], parts, documents) } : answer
  }
  const filter = new SecretFilter(listStoredSecrets(documents))
  const clean = (value: unknown): unknown => JSON.parse(filter.clean(JSON.stringify(value)))
  const given = parts.filter(part => answer[part])
  return { ...answer, ...Object.fromEntries(given.map(part => [part, clean(answer[part])])) }
}

/** Returns the summary of a thread without anything that was said in it. */
export const hideTalk = (summary: AiThreadSummary): AiThreadSummary => ({
  ...summary,
  firstPrompt: null,
  snippet: null,
  headline: null,
  error: null,
  pending: [],
  lastPendingInputResolution: null,
  backgroundTop: [],
  agentNotification: null,
})
