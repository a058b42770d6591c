import type { Task, TaskReviewRecord, TaskStatus } from '@shared/contract/task-records.ts'
import type { TaskFixFinding } from '@shared/contract/tasks.ts'
import { roleOfStatus } from '@shared/tasks/workflow-rules.ts'
import type { DraftPath } from '../workspace/pane-drafts.ts'
import { sortFindingsBySeverity } from './review-rounds.ts'

/** The backend's limit, including the instructions. */
export const MAX_FIXES = 60

export interface FixPick {
  selected: boolean
  choice: string | null
  note: string
}
export type FixPicks = Readonly<Record<string, FixPick>>
export const fixPickKey = (reportId: string, index: number) => `${reportId}:${index}`

/** Returns the place of a draft about a review. It contains the ids of the reports, so that the next review begins with new drafts. */
export const fixDraftPath = (
  field: 'fix-picks' | 'fix-instructions',
  { id, projectId }: Task,
  reports: readonly TaskReviewRecord[],
): DraftPath => ['task', id, projectId, field, reports.map(report => report.id).join(' ')]

export function initialFixPicks(reports: readonly TaskReviewRecord[]): FixPicks {
  return Object.fromEntries(
    reports.flatMap(({ id, data }) =>
      data.findings.map(({ options }, index): [string, FixPick] => [
        fixPickKey(id, index),
        { selected: data.verdict === 'changesRequested', choice: options?.[0] ?? null, note: '' },
      ]),
    ),
  )
}

const BUSY = ['running', 'awaitingInput', 'queued', 'waitingOnChildren']
export function canRequestTaskFixes({ status, workflow }: Task, statuses: readonly TaskStatus[]): boolean {
  return (
    roleOfStatus(statuses, status) === 'humanReview' &&
    !BUSY.includes(workflow.state) &&
    workflow.completion?.state !== 'completing'
  )
}

/** The findings that agents should fix: the selected ones, the most severe of each report first, then the instructions. */
export function buildFixFindings(
  reports: readonly TaskReviewRecord[],
  picks: FixPicks,
  instructions: string,
): TaskFixFinding[] {
  const picked = reports.flatMap(({ id, data }) =>
    sortFindingsBySeverity(data.findings).flatMap(({ finding, index }) => {
      const pick = picks[fixPickKey(id, index)]
      if (!pick?.selected) return []
      const { options: _options, ...rest } = finding
      const note = pick.note.trim()
      return [{ ...rest, ...(pick.choice && { choice: pick.choice }), ...(note && { note }) }]
    }),
  )
  const body = instructions.trim()
  return body ? [...picked, { body }] : picked
}
