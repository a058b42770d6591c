/*
 * Turns the loosely formed data that agents hand in into typed results. Each parser takes the raw
 * arguments of one tool, leaves out optional fields that don't fit, and throws if something
 * necessary is missing. The tools in step-tools.ts use these parsers directly, and `StepRun`
 * applies them to JSON that `findRecord` has found in a written answer, so both ways follow the
 * same rules.
 */
import type { ProposedSlice, ReviewFinding, TaskPlan } from '@shared/contract/task-records.ts'
import { isPlainRecord, trimmedText } from '@shared/value-coercers.ts'

export interface ReviewReport {
  verdict: 'approve' | 'changesRequested'
  findings: ReviewFinding[]
}
export interface Verification {
  passed: boolean
  notes: string
}
/**
 * A missing field means that this result hasn't been handed in. `StepRun.whenDone` relies on that:
 * as long as no field is set, the agent may still be waiting for the person.
 */
export interface StepReports {
  plan?: TaskPlan
  slices?: ProposedSlice[]
  review?: ReviewReport
  verification?: Verification
}

/**
 * Entries beyond these limits are dropped without an error.
 */
const MAX_FINDINGS = 60
const MAX_SLICES = 20

/**
 * Treats anything but a list as an empty one. The caller decides if that is an error:
 * `parseSlices` throws, `parsePlan` accepts it as a plan without parts.
 */
const records = (value: unknown): Record<string, unknown>[] =>
  Array.isArray(value) ? value.filter(isPlainRecord) : []
const texts = (value: unknown): string[] =>
  (Array.isArray(value) ? value : []).flatMap(item =>
    typeof item === 'string' && item.trim() ? [item.trim()] : [],
  )
function requireText(value: unknown, name: string): string {
  const text = trimmedText(value)
  if (!text) throw new Error(`"${name}" is missing.`)
  return text
}

export function parsePlan({ markdown, workstreams }: Record<string, unknown>): TaskPlan {
  return {
    markdown: requireText(markdown, 'markdown'),
    workstreams: records(workstreams).map(({ title, scope, files }) => ({
      title: requireText(title, 'title of a workstream'),
      ...(trimmedText(scope) && { scope: trimmedText(scope) }),
      files: texts(files),
    })),
  }
}

/**
 * Reads a plan's slices (parts) from what an agent has handed in. Each can only depend on earlier ones, so that there are no
 * circles.
 */
export function parseSlices({ slices }: Record<string, unknown>, sizes: readonly string[]): ProposedSlice[] {
  const known = new Set<string>()
  const result = records(slices)
    .slice(0, MAX_SLICES)
    .map(({ key, title, size, body, dependsOn }, index): ProposedSlice => {
      // The third slice gets "slice-3" if it has no key of its own.
      const own = trimmedText(key) || `slice-${index + 1}`
      if (known.has(own)) throw new Error(`Two slices have the key "${own}".`)
      // Only keys of earlier slices are known here. If "a" needs "b" and "b" needs "a", just the
      // second dependency stays. The own key is added afterwards, so a slice can't need itself.
      const needs = texts(dependsOn).filter(other => known.has(other))
      known.add(own)
      return {
        key: own,
        title: requireText(title, 'title of a slice'),
        size: sizes.includes(trimmedText(size)) ? trimmedText(size) : (sizes[0] ?? 's'),
        plan: '',
        ...(trimmedText(body) && { body: trimmedText(body) }),
        dependsOn: needs,
        status: 'queued',
      }
    })
  if (!result.length) throw new Error('"slices" is empty.')
  return result
}

export function parseReview({ verdict, findings }: Record<string, unknown>): ReviewReport {
  const list = records(findings)
    .slice(0, MAX_FINDINGS)
    .map(({ severity, file, line, body, options }): ReviewFinding => ({
      body: requireText(body, 'body of a finding'),
      ...(trimmedText(severity) && { severity: trimmedText(severity) }),
      ...(trimmedText(file) && { file: trimmedText(file) }),
      ...(Number.isInteger(line) && Number(line) > 0 && { line: Number(line) }),
      ...(texts(options).length && { options: texts(options) }),
    }))
  if (verdict !== 'approve' && verdict !== 'changesRequested')
    throw new Error('"verdict" must be "approve" or "changesRequested".')
  // Without findings, `findFixes` would return nothing, and the next implementation would take the
  // path for new work.
  if (verdict === 'changesRequested' && !list.length) throw new Error('Say in "findings" what must change.')
  return { verdict, findings: list }
}
export function parseVerification({ passed, notes }: Record<string, unknown>): Verification {
  if (typeof passed !== 'boolean') throw new Error('"passed" must be true or false.')
  return { passed, notes: trimmedText(notes) }
}

/**
 * Finds the result in an agent's answer, for agents that have no tools to hand it in. It is JSON, either in the last code block
 * or in the whole text.
 */
export function findRecord(answer: string): Record<string, unknown> | null {
  const blocks = [...answer.matchAll(/```\w*\n([\s\S]*?)\n```/g)].map(([, text]) => text!)
  for (const text of [...blocks.toReversed(), answer]) {
    try {
      const value: unknown = JSON.parse(text)
      // A list or a number is valid JSON too, but no result, so the search goes on.
      if (isPlainRecord(value)) return value
    } catch {
      // This block isn't JSON. Maybe the next one is.
    }
  }
  return null
}
