import { type Fields, listOf } from './draft-records.ts'

function readHunk(path: string, lines: readonly string[], isNew: boolean): Fields {
  const sides = { old: '', next: '' }
  let last: (keyof typeof sides)[] = []
  for (const line of lines) {
    // The line "\ No newline at end of file" says that the line before it has no line break, so that is removed.
    if (line.startsWith('\\')) for (const side of last) sides[side] = sides[side].slice(0, -1)
    last = line.startsWith('-') ? ['old'] : line.startsWith('+') ? ['next'] : ['old', 'next']
    if (!line.startsWith('\\')) for (const side of last) sides[side] += `${line.slice(1)}\n`
  }
  return { type: 'diff', path, oldText: isNew ? null : sides.old, newText: sides.next }
}

/** Returns the changed parts of each file in a git patch. */
export function readPatch({ changes, patch }: Fields): Fields[] {
  const { text } = (patch ?? {}) as { text?: unknown }
  const files = (typeof text === 'string' ? text : '').split(/^diff --git .*\n/m).slice(1)
  return listOf(changes).flatMap((change, index) => {
    const path = change.newPath ?? change.path
    if (typeof path !== 'string') return []
    const hunks = (files[index] ?? '').split(/^@@ .*\n/m).slice(1)
    return hunks.map(hunk => readHunk(path, hunk.replace(/\n$/, '').split('\n'), change.operation === 'add'))
  })
}
