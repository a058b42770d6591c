/*
 * Formats a finding as plain text: its place and mark on the first line, then the summary, then
 * the details, with empty parts left out.
 */
import type { ToolFinding } from '@shared/ai/turn-origins.ts'

export function findingLocation({ file, line }: ToolFinding): string {
  // A line that is missing or 0 leaves only the file.
  return line ? `${file}:${line}` : file
}
export function findingDetail({ failureScenario, outcome, verdict }: ToolFinding): string | null {
  return [failureScenario, verdict, outcome].filter(text => text?.trim()).join(' · ') || null
}
export function findingAsText(finding: ToolFinding): string {
  // The category is shown only if there is no severity.
  const mark = finding.severity || finding.category
  const place = [findingLocation(finding), mark && `[${mark}]`].filter(Boolean).join(' ')
  return [place, finding.summary, findingDetail(finding)].filter(Boolean).join('\n')
}
