/*
 * Derives a title and a step count from a plan in Markdown. Both use only the lines that
 * `plainLines` keeps, so a `# comment` or `- item` inside a code block is taken neither for a
 * heading nor for a step.
 */
import { pluralizeCount } from '@shared/count-text.ts'
/** Lines outside of code blocks. */
function plainLines(plan: string): string[] {
  let isCode = false
  return plan.split(/\r?\n/).filter(line => {
    const isFence = /^\s*(```|~~~)/.test(line)
    if (isFence) isCode = !isCode
    return !isFence && !isCode
  })
}

export function planTitle(plan: string): string {
  const lines = plainLines(plan)
  for (const line of lines) {
    const heading = /^ {0,3}#{1,6}\s+(.*?)(?:\s+#+)?\s*$/.exec(line)?.[1]
    if (heading) return heading.trim()
  }
  for (const line of lines) {
    const text = line.replace(/^(?:\s|>|[-*+]\s+|\d+[.)]\s+)*/, '').trim()
    if (text) return text
  }
  return ''
}
export function planStepsText(plan: string): string | undefined {
  // Only items without indentation count, so nested ones add no steps.
  const count = plainLines(plan).filter(line => /^(?:\d+[.)]|[-*+])\s+\S/.test(line)).length
  return count ? pluralizeCount(count, 'step') : undefined
}
