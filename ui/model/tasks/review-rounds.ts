/*
 * Gathers review reports into rounds, one per run, and ranks findings by severity for sorting and
 * colouring.
 */
import type { ReviewFinding, TaskReviewRecord } from '@shared/contract/task-records.ts'

export interface ReviewRound {
  runId: string
  number: number
  reports: TaskReviewRecord[]
  verdict: 'approve' | 'changesRequested'
  findingCount: number
  updatedAt: number
}
export function groupReviewRounds(reports: readonly TaskReviewRecord[]): ReviewRound[] {
  // A set keeps the order of first appearance, so rounds are numbered in the order in which the
  // reports are passed in, not by date.
  const runs = [...new Set(reports.map(({ runId }) => runId))]
  return runs.map((runId, index): ReviewRound => {
    // Never empty, as each id comes from a report; `Math.max` therefore has a value.
    const own = reports.filter(report => report.runId === runId)
    return {
      runId,
      number: index + 1,
      reports: own,
      verdict: own.some(({ data }) => data.verdict === 'changesRequested') ? 'changesRequested' : 'approve',
      findingCount: own.reduce((sum, { data }) => sum + data.findings.length, 0),
      updatedAt: Math.max(...own.map(({ createdAt }) => createdAt)),
    }
  })
}

/** Words for the severity of findings, the most severe first. */
const FINDING_SEVERITY_RANKS = [
  ['blocker', 'critical'],
  ['major', 'high'],
  ['medium'],
  ['minor', 'low'],
  ['nit', 'trivial', 'info'],
] as const
/**
 * Lower is more severe. "High" gives 1, an unknown word 5 and a missing one 6, so findings without
 * a severity come last.
 */
function findingSeverityRank(severity: string | undefined): number {
  const word = severity?.trim().toLowerCase()
  if (!word) return FINDING_SEVERITY_RANKS.length + 1
  const rank = FINDING_SEVERITY_RANKS.findIndex(words => (words as readonly string[]).includes(word))
  return rank < 0 ? FINDING_SEVERITY_RANKS.length : rank
}
export function findingSeverityColor(severity: string | undefined): 'error' | 'warning' | 'neutral' {
  // Only ranks 0 and 1 have a colour of their own.
  return (['error', 'warning'] as const)[findingSeverityRank(severity)] ?? 'neutral'
}

export interface PlacedFinding {
  finding: ReviewFinding
  index: number
}
/**
 * Keeps each finding's original index, because picks for fixes are stored under it. Equal ranks
 * stay in their order.
 */
export function sortFindingsBySeverity(findings: readonly ReviewFinding[]): PlacedFinding[] {
  return findings
    .map((finding, index) => ({ finding, index }))
    .toSorted((a, b) => findingSeverityRank(a.finding.severity) - findingSeverityRank(b.finding.severity))
}
