import type { PaneContext } from '@shared/ai/prompt-records.ts'
import { languageForPath } from '../../app/code/code-languages.ts'

/** The language for a code block, empty if unknown; null if the text is prose. */
function codeLanguage({ locator }: PaneContext): string | null {
  switch (locator.kind) {
    case 'aiTranscript':
    case 'task':
      return null
    case 'terminal':
      return ''
    case 'gitDiff':
    case 'file':
      return languageForPath(locator.path) ?? ''
    case 'pullRequest':
      if (locator.path) return languageForPath(locator.path) ?? ''
      return locator.scope === 'diff' && !locator.threadId ? 'diff' : null
  }
}

/** The captured text as a Markdown quote with its source. */
export function quoteContextAsMarkdown(context: PaneContext): string {
  const text = context.text.trimEnd()
  const source = `— ${context.detail ?? context.label}`
  const language = codeLanguage(context)
  if (language === null) {
    const lines = text.split('\n').map(line => (line ? `> ${line}` : '>'))
    return [...lines, '', source].join('\n')
  }
  const longest = Math.max(0, ...[...text.matchAll(/`+/g)].map(([run]) => run.length))
  const fence = '`'.repeat(Math.max(3, longest + 1))
  return [fence + language, text, fence, source].join('\n')
}
