/*
 * Folds the tool calls of an assistant turn into one net change per file. `turnFileChanges` merges
 * the diffs by path in the order of the calls, then counts lines and picks the kind from the
 * merged texts, and `sumFileChanges` adds up the totals.
 */
import { countLineChanges } from '../line-diff.ts'
import type { AiTurn, ChangedFile, FileDiff, TurnFileChanges } from './session-records.ts'

type FileEdit = FileDiff & { toolCallIds: string[] }

function fileChangeKind(oldText: string | null, newText: string): ChangedFile['kind'] {
  if (oldText === null) return 'created'
  // A file that was empty before and after counts as modified, since there was no text to delete.
  return !newText && oldText ? 'deleted' : 'modified'
}

export function sumFileChanges(turnId: string, fileList: ChangedFile[], now: number): TurnFileChanges {
  const sum = (key: 'additions' | 'deletions') => fileList.reduce((total, file) => total + file[key], 0)
  return {
    id: `fc-${turnId}`,
    filesChanged: fileList.length,
    totalAdditions: sum('additions'),
    totalDeletions: sum('deletions'),
    fileList,
    completedAtMs: now,
  }
}

/** The files that a turn changed according to its tool calls; null when there are none. */
export function turnFileChanges(turn: AiTurn, now = Date.now()): TurnFileChanges | null {
  if (turn.role !== 'assistant') return null
  const edits = new Map<string, FileEdit>()
  for (const item of turn.items) {
    // Refused, failed and cancelled calls changed nothing.
    if (item.kind !== 'tool' || item.call.success === false || item.call.outcome) continue
    for (const { path, oldText, newText } of item.call.diffs) {
      const first = edits.get(path)
      // Keeps the first old text and the latest new text, so A to B and then B to C is counted
      // once, as A to C. A file created and edited later in the turn keeps its null old text and
      // stays "created".
      edits.set(path, {
        path,
        oldText: first ? first.oldText : oldText,
        newText,
        toolCallIds: [...(first?.toolCallIds ?? []), item.call.id],
      })
    }
  }
  if (!edits.size) return null
  const fileList = [...edits.values()].map(({ path, oldText, newText, toolCallIds }): ChangedFile => {
    const counts = countLineChanges(oldText, newText)
    return { path, kind: fileChangeKind(oldText, newText), ...counts, oldText, newText, toolCallIds }
  })
  return sumFileChanges(turn.id, fileList, now)
}
