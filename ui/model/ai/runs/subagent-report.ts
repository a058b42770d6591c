import type { AiTurn } from '@shared/ai/session-records.ts'

export interface SubagentFileChange {
  path: string
  added: number
  removed: number
  oldText?: string | null
  newText?: string
}

export function subagentReport(turns: readonly AiTurn[]): string {
  const answers = turns
    .filter(({ role }) => role === 'assistant')
    .map(({ items }) =>
      items
        .flatMap(item => (item.kind === 'text' ? [item.segment.text] : []))
        .join('\n\n')
        .trim(),
    )
  return answers.findLast(Boolean) ?? ''
}

/** Lists the files that a subagent changed. Changes of a file in several turns are merged, from its first text to its last. */
export function subagentFileChanges(turns: readonly AiTurn[]): SubagentFileChange[] {
  const changes = new Map<string, SubagentFileChange>()
  for (const file of turns.flatMap(({ fileChanges }) => fileChanges?.fileList ?? [])) {
    const { additions, deletions, newText, oldText, path } = file
    const before = changes.get(path)
    changes.set(path, {
      path,
      added: (before?.added ?? 0) + additions,
      removed: (before?.removed ?? 0) + deletions,
      oldText: before ? before.oldText : oldText,
      newText,
    })
  }
  return [...changes.values()]
}
