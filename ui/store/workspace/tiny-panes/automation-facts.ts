/*
 * Builds the preview of an automation pane from the runs that the state holds. Runs from two
 * sources are merged and sorted newest first; the newest supplies the chip, the steps and the
 * error, and the latest five supply the footer.
 */
import type { AutomationBinding } from '@shared/workspace/pane-binding-types.ts'
import { RUN_STATUS_LOOKS } from '@/model/automations/run-status.ts'
import { type ScriptStatus, scriptStatusLabel } from '@/model/settings/status-colors.ts'
import {
  type TinyPaneChipSpec,
  type TinyPaneFacts,
  type TinyPaneState,
} from '@/model/workspace/panes/tiny-pane.ts'
import type { Velmora } from '../../store-slices.ts'

/**
 * Statuses missing here have a fallback: a step shows as pending, and the chip of a run takes its
 * word from RUN_STATUS_LOOKS.
 */
const STATES: Record<string, TinyPaneState> = { succeeded: 'done', failed: 'failed', running: 'running' }

export function buildAutomationTinyPaneFacts(
  { state }: Velmora,
  { automationId }: AutomationBinding,
): TinyPaneFacts {
  const { byAutomation, whole } = state.automationRuns
  const known = [
    ...(byAutomation[automationId] ?? []),
    ...Object.values(whole).filter(run => run.automationId === automationId),
  ]
  // A run can come from both sources. A Map keeps the last value set for a key, so the copy from
  // whole, which is listed second, wins.
  const runs = [...new Map(known.map(run => [run.executionId, run])).values()].toSorted(
    (a, b) => b.startedAtMs - a.startedAtMs,
  )
  const newest = runs[0]
  if (!newest) {
    // An automation's runs are only loaded when it is opened. Until then, it isn't known whether there are any.
    const text = byAutomation[automationId] ? 'No runs yet' : 'Automation'
    return { loaded: true, placeholder: { icon: 'i-lucide-workflow', text } }
  }
  const { status, error } = newest
  const chip: TinyPaneChipSpec = STATES[status]
    ? { text: scriptStatusLabel(status), status: status as ScriptStatus }
    : { text: RUN_STATUS_LOOKS[status].word }
  const latest = runs.slice(0, 5)
  const passed = latest.filter(run => run.status === 'succeeded').length
  // The rows stay undefined unless the newest run is in whole, where its steps are. The footer
  // turns the five runs round, so the oldest comes first. Runs that haven't succeeded, also those
  // still running, count in the total: three successes among five read "3/5 passed".
  return {
    loaded: true,
    chip,
    rows: whole[newest.executionId]?.steps.slice(-3).map(step => ({
      text: step.label || step.nodeType,
      state: STATES[step.status] ?? 'pending',
    })),
    strip: error ? { text: error, tone: 'error', icon: 'i-lucide-triangle-alert' } : undefined,
    footer: {
      runs: latest
        .toReversed()
        .map(run => (run.status === 'succeeded' || run.status === 'failed' ? run.status : 'other')),
      text: `${passed}/${latest.length} passed`,
    },
  }
}
