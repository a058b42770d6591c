import type { TaskPlan, TaskPlanWorkstream } from '../contract/task-records.ts'

const HEADING = '## Workstreams'

/**
 * Returns a workstream as a list item of the plan's text. After the person has edited the plan, workstreams with an unchanged item
 * count as the same.
 */
export const workstreamText = ({ files, scope, title }: TaskPlanWorkstream): string =>
  [title, scope].filter(Boolean).join(' · ').replaceAll(/\s+/g, ' ') +
  (files.length ? `\n   Files: ${files.join(', ')}` : '')

/** The whole plan as one text for the person to edit. It ends with the workstreams, which agents carry out one by one. */
export function planText(plan: TaskPlan | null | undefined): string {
  if (!plan?.workstreams.length) return plan?.markdown ?? ''
  const items = plan.workstreams.map((workstream, index) => `${index + 1}. ${workstreamText(workstream)}`)
  return [plan.markdown.trim(), HEADING, items.join('\n')].filter(Boolean).join('\n\n')
}

/** Reads an edited plan. Items that the person has removed from the list of workstreams aren't carried out. */
export function parsePlanText(text: string): TaskPlan {
  const lines = text.split('\n')
  const start = lines.findLastIndex(line => line.trim() === HEADING)
  if (start < 0) return { markdown: text, workstreams: [] }
  const workstreams: TaskPlanWorkstream[] = []
  const prose: string[] = []
  const next = lines.findIndex((line, index) => index > start && line.startsWith('#'))
  const end = next < 0 ? lines.length : next
  for (const line of lines.slice(start + 1, end)) {
    const item = /^(?:\d+[.)]|[-*])\s+(.+)/.exec(line)?.[1]
    const last = workstreams.at(-1)
    const files = /^\s+Files: (.+)/.exec(line)?.[1]
    if (item) {
      const [title, ...scope] = item.trim().split(' · ')
      workstreams.push({ title: title!, ...(scope.length && { scope: scope.join(' · ') }), files: [] })
    } else if (last && files) last.files = files.split(',').map(file => file.trim())
    else if (last && line.trim()) last.scope = [last.scope, line.trim()].filter(Boolean).join(' ')
    else if (!last) prose.push(line)
  }
  if (!workstreams.length) return { markdown: text, workstreams }
  const markdown = [...lines.slice(0, start), ...prose, ...lines.slice(end)].join('\n').trim()
  return { markdown, workstreams }
}
